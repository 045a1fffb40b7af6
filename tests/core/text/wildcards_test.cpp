#include "core/text/wildcards.h"

#include <gtest/gtest.h>

#include "core/text/utf16.h"

namespace Common {
namespace {

TEST(MatchPattern, TakesWhatFollowsAStarAtItsFirstPlace) {
    const struct {
        const char* pattern;
        const char* text;
        bool matches;
    } cases[] = {
        {"", "", true},
        {"", "a", false},
        {"*", "", true},
        {"a*", "abc", true},
        {"A*", "abc", false},
        {"*c", "abc", true},
        {"*a", "aa", false},
        {"*.txt", "a.txt", true},
        {"*.txt", "a.txt.txt", false},
        {"a?c", "abc", true},
        {"a?c", "ac", false},
        {"??", "a", false},
        {"?a", "", false},
        {"a*?", "ab", true},
        {"a*?", "a", false},
        {"*?b", "aab", true},
        {"*??b", "a", false},
        {"\\*", "*", true},
        {"\\*", "a", false},
        {"\\\\", "\\", true},
        {"a\\", "a", true},
        {"*\\?b", "aa?b", true},
        {"\\ab", "ab", true},
        {"a*b*c", "a-b-c", true},
        {"a*b*c", "a-c-b", false},
        {"abc", "ab", false},
        {"ab", "abc", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MatchPattern(AsciiToWide(c.pattern), AsciiToWide(c.text)), c.matches)
            << c.pattern << " on " << c.text;
}

TEST(LikePattern, MatchesTheWholeText) {
    const struct {
        const char* pattern;
        const char* text;
        bool matches;
    } cases[] = {
        {"", "", true},
        {"", "any", true},
        {"a", "a", true},
        {"a", "A", false},
        {"a", "ab", false},
        {"a%", "a", true},
        {"a%", "abc", true},
        {"%a", "ab", false},
        {"%a", "aa", true},
        {"_", "", false},
        {"__", "ab", true},
        {"__", "abc", false},
        {"a%%b", "ab", true},
        {"a%%b", "axyb", true},
        {"%b%", "abc", true},
        {"%b%", "ac", false},
        {"%ab_d%e", "abababcdfe", true},
        {"%ab_d%e", "ababcdf", false},
        {"a_%", "a", false},
    };
    for (const auto& c : cases)
        EXPECT_EQ(MatchLikePattern(AsciiToWide(c.text), AsciiToWide(c.pattern), u'%', u'_'),
                  c.matches)
            << c.pattern << " on " << c.text;
}

}  // namespace
}  // namespace Common
