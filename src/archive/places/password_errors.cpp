/*
 * Searches the error for known codes; the broader question includes the narrower one, so a code
 * added for a wrong password counts for both.
 */
#include "archive/places/password_errors.h"

#include "archive/places/messages.h"
#include "backup/messages.h"

namespace VizOdiziv {

bool IsIncorrectPasswordError(const Common::Error& error) {
    constexpr uint32_t kRefusedByAgent = 0x4001F4;
    return error.FindByCode(Messages::WrongPassword.code) || error.FindByCode(kRefusedByAgent);
}

bool IsArchivePasswordError(const Common::Error& error) {
    return error.FindByCode(Messages::PasswordRequired.code) || IsIncorrectPasswordError(error);
}

}  // namespace VizOdiziv
