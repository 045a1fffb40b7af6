#pragma once

#include "core/text/utf16.h"

namespace Common {

// For comparisons without regard to case see string_utils.h.
//
// Map the text in place by the full Unicode rules, so that its length may change. They are the same
// in all languages: names have to match on a Turkish system, too, where "i" is no lower case of
// "I". False, with the text as it was, when ICU cannot hold the result.
bool ToUpperCase(String& text);
bool ToLowerCase(String& text);

}  // namespace Common
