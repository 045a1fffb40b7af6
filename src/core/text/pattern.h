#pragma once

#include "core/text/utf16.h"

namespace Common {

// Whether the whole text matches the pattern, in which `any_run` stands for any units or none and
// `any_one` for exactly one. An empty pattern matches every text.
bool MatchLikePattern(const String& text, const String& pattern, char16_t any_run,
                      char16_t any_one);

}  // namespace Common
