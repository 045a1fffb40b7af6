#pragma once

#include <string_view>

#include "core/text/utf16.h"

namespace Common {

// Whether the whole text matches the pattern, in which "*" stands for any run of characters, "?"
// for one, and "\" makes text of what follows it. Case counts: callers who don't want that give
// both in lower case.
//
// The text behind a "*" is taken where it first occurs and nowhere else: "*.txt" does not match
// "a.txt.txt". Whoever queries items relies on that; MatchLikePattern tries all places.
bool MatchPattern(std::u16string_view pattern, std::u16string_view text);

// Whether the whole text matches the pattern, in which `any_run` stands for any units or none and
// `any_one` for exactly one. An empty pattern matches every text.
bool MatchLikePattern(const String& text, const String& pattern, char16_t any_run,
                      char16_t any_one);

}  // namespace Common
