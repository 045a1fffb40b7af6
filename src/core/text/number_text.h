#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <string>

#include "core/text/utf16.h"

namespace Common {

// How a number is written; the options may be combined.
enum NumberTextOptions : uint32_t {
    kSpacesBefore = 1,   // decimal: as wide as the largest number of its type
    kSpacesAfter = 2,    // the same, the number on the left
    kCapitalMarks = 16,  // hexadecimal: "0X" and "H"
    kPrefix0x = 32,      // hexadecimal: "0x3C"
    kSuffixH = 64,       // hexadecimal: "03Ch"
};

String DecimalText(uint64_t value, int width, uint32_t options);
String HexadecimalText(uint64_t value, int digits, uint32_t options);

template <std::unsigned_integral Number>
String DecimalText(Number value, uint32_t options = 0) {
    return DecimalText(value, std::numeric_limits<Number>::digits10 + 1, options);
}

// All digits of the type, in upper case.
template <std::unsigned_integral Number>
String HexadecimalText(Number value, uint32_t options = 0) {
    return HexadecimalText(value, 2 * sizeof(Number), options);
}

// Reads an unsigned number, with spaces around it or not. With base 10 a text like "0x1F" or "1Fh"
// is hexadecimal. False, with the value 0, for any other text and for more than 64 bits.
bool ParseNumberText(uint64_t& value, const String& text, uint8_t base);

// Reads a text that is a decimal number and nothing else: no sign, no space, no more than 64 bits.
// False, with the value 0, for any other text.
bool TryParseDecimal(const String& text, uint64_t& value);
bool TryParseDecimal(const std::string& text, uint64_t& value);

// The number at the start of a text, by the rules of strtoull: white space and a sign may precede
// it, what follows is ignored, no digits give 0, too many the largest number. Each unit counts as
// its low byte. A caller with a smaller type keeps the low bits.
uint64_t ParseDecimal(const String& text);

// The same for at most `size` bytes, of which the first 63 count.
uint64_t ParseDecimal(const char* text, size_t size);

// A version number and its text, such as "15.0.28500.0".
struct VersionRecord {
    VersionRecord(uint32_t major, uint32_t minor, uint32_t build, uint32_t revision);

    std::string Text;
    uint32_t Major;
    uint32_t Minor;
    uint32_t Build;
    uint32_t Revision;
};

}  // namespace Common
