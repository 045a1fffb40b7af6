#include "core/text/to_guid.h"

#include <strings.h>

#include <algorithm>
#include <cctype>
#include <string_view>

#include "core/common/error.h"
#include "core/text/messages.h"

namespace Common {

bool IsGuidText(const char* text) {
    constexpr std::string_view kForm = "xxxxxxxx-xxxx-xxxx-xxxx-xxxxxxxxxxxx";
    std::string_view guid = text;
    if (guid.starts_with('{') && guid.ends_with('}')) guid = guid.substr(1, guid.size() - 2);
    return std::ranges::equal(guid, kForm, [](unsigned char c, char form) {
        return form == '-' ? c == '-' || c == ' ' : std::isxdigit(c) != 0;
    });
}

Guid ToGuid(const std::string& text) {
    Guid guid;
    if (!guid.FromString(text.c_str()) || strcasecmp(guid.ToString().c_str(), text.c_str()) != 0)
        throw Error(Messages::InvalidGuid, AsciiToWide(text.c_str()));
    return guid;
}

}  // namespace Common
