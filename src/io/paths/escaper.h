#pragma once

#include <memory>
#include <string_view>

#include "core/text/utf16.h"
#include "io/data_enumerator.h"

namespace VizOdiziv {

// Joins names with a separator that may also stand in the names, and takes them apart again. With
// the separator "/" and the escape character "\":
//
//     names       a/b   c\d
//     escaped     a\/b  c\\d
//     joined      a\/b/c\\d
//
// The separator and the escape character are the special characters. An escape character that
// stands before neither of them, or at the end, is an error for whatever unescapes it. Any thread
// may call an escaper.
class Escaper {
public:
    static constexpr size_t kNone = std::u16string_view::npos;

    // Of the given part of the text, as far as there is such a part.
    virtual Common::String Escape(std::u16string_view text, size_t position = 0,
                                  size_t count = kNone) const = 0;
    virtual Common::String Unescape(std::u16string_view text, size_t position = 0,
                                    size_t count = kNone) const = 0;

    // The unescaped parts between the unescaped places of the character; of an empty text none.
    virtual std::unique_ptr<DataEnumerator<Common::String>> Split(std::u16string_view text,
                                                                  char16_t character) const = 0;

    // Where the character stands unescaped, or kNone. The escape character does where it begins no
    // pair. The output, if any, receives the text before or after that place, unescaped; without
    // such a place, all of it.
    virtual size_t FindFirstUnescaped(std::u16string_view text, char16_t character,
                                      Common::String* before = nullptr) const = 0;
    virtual size_t FindLastUnescaped(std::u16string_view text, char16_t character,
                                     Common::String* after = nullptr) const = 0;

    virtual ~Escaper() = default;
};

std::unique_ptr<Escaper> CreateStandardEscaper(char16_t separator, char16_t escape_character);

}  // namespace VizOdiziv
