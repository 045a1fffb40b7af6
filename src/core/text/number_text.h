#pragma once

#include <concepts>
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
