#include "service/protected_value.h"

#include "core/common/explain.h"
#include "service/messages.h"

namespace AccessManagement {

std::string CallWithProtectedStorageError(const ProfileAccess& access, uint32_t type,
                                          const Common::String& name, Common::Here here) {
    const Common::RaisedText failure(Messages::CannotAccessProtectedStorage, here);
    return Common::Explain(failure, [&] {
        std::string value;
        uint8_t unused = 0;
        access.view.ReadProtectedValue(MakeCallerIdentity(here), type, name, unused, value);
        return value;
    });
}

}  // namespace AccessManagement
