#pragma once

#include <string_view>

namespace Common {

// Whether the whole text matches the pattern, in which "*" stands for any run of characters, "?"
// for one, and "\" makes text of what follows it.
//
// The text behind a "*" is taken where it first occurs and nowhere else: "*.txt" does not match
// "a.txt.txt". Whoever queries items relies on that; MatchLikePattern tries all places.
bool MatchPattern(std::u16string_view pattern, std::u16string_view text);

}  // namespace Common
