#pragma once

#include <functional>
#include <map>
#include <string>

#include "core/text/format.h"

namespace Fdisk {

// A text whose placeholders are filled in one value after another: "{0}", or
// "{0,subformat,argument}" for a value that is shown in another way. Placeholders without a value
// stay as they are.
//
//     simple                       the value; so does a placeholder without a subformat
//     bytesize,2                   a number of bytes: "1.50 KB", with so many decimals
//     currency,2                   a decimal number without its further decimals: 3.14159 as "3.14"
//     choice,0#none|0<some         the text of the first condition that the number fulfils:
//                                  "#" is equal to the limit, "<" above and ">" below it
//
// In a choice U+2264 means "#" too, and what stands between two characters U+F800 is plain text.
class Markup {
public:
    // Makes the output from the value and the placeholder's argument.
    using Subformat =
        std::function<Common::String(const Common::String& value, const Common::String& argument)>;

    explicit Markup(Common::String text);

    // Replaces the subformat of that name, if there is one.
    void Register(const Common::String& name, Subformat subformat);

    // Fills in the next value. An unknown subformat gives nothing, with a safe assertion.
    void Apply(const Common::String& value);
    void Apply(uint64_t value) { Apply(Common::ToUtf16String(value)); }

    const Common::String& GetText() const { return text_; }

private:
    Common::String text_;
    std::map<Common::String, Subformat> subformats_;
    uint32_t index_ = 0;  // of the next value
};

}  // namespace Fdisk
