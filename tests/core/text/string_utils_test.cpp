#include "core/text/string_utils.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(StringUtils, IgnoresTheCaseByFullMapping) {
    EXPECT_TRUE(EqualsIgnoreCase(u"stra\u00DFe", u"STRASSE"));
    EXPECT_FALSE(EqualsIgnoreCase(u"a", u"ab"));
    EXPECT_TRUE(StartsWithIgnoreCase(u"File:/a", u"fILE:"));
    EXPECT_FALSE(StartsWithIgnoreCase(u"fil", u"file"));
    EXPECT_EQ(ToLower(u"\u00C9A"), u"\u00E9a");
}

TEST(StringUtils, TrimsBothEnds) {
    EXPECT_EQ(Trim(u" \t\r\n\f\va b\u00A0 "), u"a b\u00A0");
    EXPECT_EQ(Trim(u" \t\r\n\f\v"), u"");
    EXPECT_EQ(Trim(u""), u"");
}

}  // namespace
}  // namespace Common
