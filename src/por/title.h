#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <utility>

#include "core/text/format.h"

namespace Por {

// Names are short, and those compared have often just been written. strcmp would wait for that,
// since it reads more than was written at once.
inline std::strong_ordering CompareNames(const char* a, const char* b) {
    for (; *a && *a == *b; ++a) ++b;
    return static_cast<unsigned char>(*a) <=> static_cast<unsigned char>(*b);
}

// The name of a property or a trait, in UTF-8, with a copy of its text. Names sort by their bytes.
//
// The agent reads the titles of our units and we those of its own: the fields are shared with it.
class Title {
public:
    Title() = default;
    Title(const char* text) : own_(text ? text : "") {}
    Title(std::string text) : own_(std::move(text)) {}  // reads as far as a NUL
    Title(const Common::String& text) : own_(Common::Utf8FromUtf16(text)) {}

    Title(const Title& other)
        : own_(other.own_), text_(other.OwnsText() ? own_.c_str() : other.text_) {}
    Title& operator=(const Title& other) {
        own_ = other.own_;
        text_ = other.OwnsText() ? own_.c_str() : other.text_;
        return *this;
    }

    const char* GetText() const { return text_; }
    uint64_t GetHash() const;
    bool IsEmpty() const { return !*GetText(); }

    std::strong_ordering operator<=>(const Title& other) const {
        return CompareNames(GetText(), other.GetText());
    }
    bool operator==(const Title& other) const { return *this <=> other == 0; }

private:
    bool OwnsText() const { return text_ == own_.c_str(); }

    std::string own_;
    const char* text_ = own_.c_str();     // that of the agent's titles may lie elsewhere
    [[maybe_unused]] uint64_t hash_ = 0;  // the cache of the agent; threads share our titles
};

inline std::string ToString(const Title& title) { return title.GetText(); }

}  // namespace Por
