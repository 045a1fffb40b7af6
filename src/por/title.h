#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>

#include "core/text/format.h"

namespace Por {

// The name of a property or a trait, in UTF-8. A name made from a literal keeps the literal's
// address; any other text is copied. Names sort by their bytes.
class Title {
public:
    Title() = default;

    template <size_t Size>
    Title(const char (&literal)[Size]) : literal_(literal) {}
    template <size_t Size>
    Title(char (&buffer)[Size]) : own_(buffer) {}
    template <class Text>
    requires std::is_same_v<Text, const char*> || std::is_same_v<Text, char*> Title(Text text)
        : own_(text ? text : "") {}
    Title(std::string text) : own_(std::move(text)) {}  // reads as far as a NUL
    Title(const Common::String& text) : own_(Common::Utf8FromUtf16(text)) {}

    const char* GetText() const { return literal_ ? literal_ : own_.c_str(); }
    uint64_t GetHash() const;
    bool IsEmpty() const { return !*GetText(); }

    std::strong_ordering operator<=>(const Title& other) const;
    bool operator==(const Title& other) const { return *this <=> other == 0; }

private:
    const char* literal_ = nullptr;
    std::string own_;  // where there is no literal
};

inline std::string ToString(const Title& title) { return title.GetText(); }

}  // namespace Por
