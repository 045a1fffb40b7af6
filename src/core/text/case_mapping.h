#pragma once

#include "core/text/utf16.h"

namespace Common {

// For comparisons without regard to case see string_utils.h.
//
// Map the text in place by the full Unicode rules of the default locale, so that its length may
// change. False, with the text as it was, when ICU cannot hold the result.
bool ToUpperCase(String& text);
bool ToLowerCase(String& text);

}  // namespace Common
