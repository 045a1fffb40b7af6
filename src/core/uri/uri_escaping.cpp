#include "core/uri/uri_escaping.h"

#include <algorithm>
#include <string_view>

#include "core/common/error.h"
#include "core/text/case_mapping.h"
#include "core/uri/messages.h"

namespace Common {
namespace {

bool IsAllowedInUri(char character, uint32_t flags) {
    constexpr std::string_view kAlways =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789!$'()*,-._|~";
    constexpr std::string_view kByFlag = "/?:&=+@%;";  // in the order of the bits
    if (kAlways.find(character) != kAlways.npos) return true;
    const size_t bit = kByFlag.find(character == '\\' ? '/' : character);
    return bit != kByFlag.npos && (flags >> bit & 1);
}

int HexDigitValue(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
    if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
    throw Error(Messages::BadUriEscape).With("symbol", String(1, static_cast<uint8_t>(digit)));
}

}  // namespace

String EscapeUri(const String& text, uint32_t flags) {
    constexpr char kDigits[] = "0123456789abcdef";
    String escaped;
    for (const char character : Utf8FromUtf16(text)) {
        if (IsAllowedInUri(character, flags)) {
            escaped += character;
            continue;
        }
        const auto byte = static_cast<uint8_t>(character);
        escaped += {u'%', static_cast<char16_t>(kDigits[byte >> 4]),
                    static_cast<char16_t>(kDigits[byte & 15])};
    }
    return escaped;
}

String UnescapeUri(const std::string& text) {
    std::string bytes;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size()) {
            bytes +=
                static_cast<char>(HexDigitValue(text[i + 1]) << 4 | HexDigitValue(text[i + 2]));
            i += 2;
        } else {
            bytes += text[i];
        }
    }
    String unescaped;
    // An escaped zero would cut the text, and a path would be that of another file.
    if (bytes.find('\0') != bytes.npos || !ConvertUtf8ToUtf16(unescaped, bytes.c_str()))
        throw Error(Messages::CannotConvertUriText).With("string", bytes);
    return unescaped;
}

String UnescapeUri(const String& text) { return UnescapeUri(Utf8FromUtf16(text)); }

void ParseUriQuery(const String& query, UriQuery& values, uint32_t flags) {
    values.clear();
    for (size_t position = 0; position < query.size();) {
        const size_t key_end = std::min(query.find(u'=', position), query.size());
        const size_t value_end = std::min(query.find(u'&', key_end), query.size());
        String key = query.substr(position, key_end - position);
        if (flags & kLowerCaseKeys) ToLowerCase(key);
        const size_t value_begin = std::min(key_end + 1, value_end);
        const String value = UnescapeUri(query.substr(value_begin, value_end - value_begin));
        if (!key.empty()) values.emplace(key, value);
        position = value_end + 1;
    }
}

String BuildUriQuery(const UriQuery& values) {
    String query;
    for (const auto& [key, value] : values) {
        if (!query.empty()) query += u'&';
        query += key + u'=' + EscapeUri(value);
    }
    return query;
}

}  // namespace Common
