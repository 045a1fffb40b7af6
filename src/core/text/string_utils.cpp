#include "core/text/string_utils.h"

#include "core/common/error.h"
#include "core/text/case_mapping.h"
#include "core/text/messages.h"

namespace Common {

String ToUpper(String text) {
    if (!ToUpperCase(text)) throw Error(Messages::CaseMappingFailed);
    return text;
}

String ToLower(String text) {
    if (!ToLowerCase(text)) throw Error(Messages::CaseMappingFailed);
    return text;
}

bool EqualsIgnoreCase(const String& left, const String& right) {
    return ToUpper(left) == ToUpper(right);
}

bool StartsWithIgnoreCase(const String& text, const String& prefix) {
    return ToUpper(text).starts_with(ToUpper(prefix));
}

String Trim(const String& text) {
    constexpr char16_t kWhiteSpace[] = u" \t\r\n\f\v";
    const size_t begin = text.find_first_not_of(kWhiteSpace);
    if (begin == text.npos) return {};
    return text.substr(begin, text.find_last_not_of(kWhiteSpace) + 1 - begin);
}

}  // namespace Common
