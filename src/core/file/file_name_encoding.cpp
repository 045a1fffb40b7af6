#include "core/file/file_name_encoding.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <string_view>

namespace Common {
namespace {

constexpr char16_t kEscape = 0xF800;  // plus the byte

constexpr bool IsEscape(UChar32 code) { return code >= kEscape + 0x80 && code <= kEscape + 0xFF; }

}  // namespace

std::string ToFileSystemName(const String& text) {
    std::string name;
    for (size_t i = 0; i < text.size();) {
        UChar32 code;
        U16_NEXT(text, i, text.size(), code);
        // A zero would end the name early: it would be that of another file.
        if (code == 0 || U_IS_SURROGATE(code)) return {};
        if (IsEscape(code)) {
            name += static_cast<char>(code);
            continue;
        }
        char bytes[U8_MAX_LENGTH];
        size_t size = 0;
        U8_APPEND_UNSAFE(bytes, size, code);
        name.append(bytes, size);
    }
    return name;
}

String FromFileSystemName(const char* name) {
    String text;
    const std::string_view bytes = name;
    for (size_t i = 0; i < bytes.size();) {
        const size_t start = i;
        UChar32 code;
        U8_NEXT(bytes, i, bytes.size(), code);
        // A character that looks like an escape is escaped itself, or it would come back as a byte.
        if (code < 0 || IsEscape(code)) {
            for (const char byte : bytes.substr(start, i - start))
                text += static_cast<char16_t>(kEscape + static_cast<unsigned char>(byte));
        } else if (code <= 0xFFFF) {
            text += static_cast<char16_t>(code);
        } else {
            text += {U16_LEAD(code), U16_TRAIL(code)};
        }
    }
    return text;
}

}  // namespace Common
