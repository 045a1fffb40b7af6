#include "core/text/to_guid.h"

#include <strings.h>

#include "core/common/error.h"
#include "core/text/messages.h"

namespace Common {

Guid ToGuid(const std::string& text) {
    Guid guid;
    if (!guid.FromString(text.c_str()) || strcasecmp(guid.ToString().c_str(), text.c_str()) != 0)
        throw Error(Messages::InvalidGuid, AsciiToWide(text.c_str()));
    return guid;
}

}  // namespace Common
