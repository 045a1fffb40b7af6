/*
 * Turns bytes into uppercase hexadecimal text, two digits a byte with one space between; no bytes
 * give an empty string.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// "01 AB 00"
inline std::string Hex(const std::vector<uint8_t>& bytes) {
    std::string text;
    for (const uint8_t byte : bytes) {
        constexpr char kDigits[] = "0123456789ABCDEF";
        if (!text.empty()) text += ' ';
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}
