#include "core/text/pattern.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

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
