#pragma once

#include <cstdint>

#include "core/text/utf16.h"

namespace Common {

// Copies by the full Unicode case mapping, which may change the length. They and what compares with
// them throw CaseMappingFailed when there is no memory.
String ToUpper(String text);
String ToLower(String text);

bool EqualsIgnoreCase(const String& left, const String& right);  // "straße" equals "STRASSE"
bool StartsWithIgnoreCase(const String& text, const String& prefix);

// Without the spaces, tabs, line breaks and feeds at both ends.
String Trim(const String& text);

// Reads a text that is a decimal number and nothing else: no sign, no space, no more than 64 bits.
// False, with the value 0, for any other text.
bool TryParseDecimal(const String& text, uint64_t& value);
bool TryParseDecimal(const std::string& text, uint64_t& value);

}  // namespace Common
