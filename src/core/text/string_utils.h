#pragma once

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

}  // namespace Common
