#pragma once

#include <cstdint>
#include <string>

namespace Common {

// The system's text: UTF-16 code units, unpaired surrogates included. 8-bit texts are UTF-8.
using String = std::u16string;

constexpr size_t kNoLimit = ~size_t{0};

// Replaces `out` by the UTF-8 form of at most `count` units, ending early at a zero unit. An
// unpaired surrogate becomes three bytes, which ConvertUtf8ToUtf16 gives back. Always true.
bool ConvertUtf16ToUtf8(std::string& out, const char16_t* text, size_t count = kNoLimit);

// Replaces `out` by the decoding of at most `count` bytes, ending early at a zero byte. False when
// some of them were ill-formed; each of those became U+FFFD.
bool ConvertUtf8ToUtf16(String& out, const char* text, size_t count = kNoLimit);

// The same without limit, up to the first zero; a null text gives an empty one.
std::string Utf8FromUtf16(const char16_t* text);
String Utf16FromUtf8(const char* text);
inline std::string Utf8FromUtf16(const String& text) { return Utf8FromUtf16(text.c_str()); }
inline String Utf16FromUtf8(const std::string& text) { return Utf16FromUtf8(text.c_str()); }

// One unit for each byte, and the low byte of each unit: for constants in plain ASCII.
String AsciiToWide(const char* text);
std::string WideToAscii(const char16_t* text);

}  // namespace Common
