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

TEST(StringUtils, ReadsPlainDecimalNumbersAlone) {
    uint64_t value = 1;
    EXPECT_TRUE(TryParseDecimal(u"18446744073709551615", value));
    EXPECT_EQ(value, ~uint64_t{0});
    EXPECT_TRUE(TryParseDecimal("007", value));
    EXPECT_EQ(value, 7u);
    for (const String text :
         {u"", u"18446744073709551616", u"+5", u"-5", u" 5", u"5 ", u"0x1F", u"1Fh", u"\u0135"}) {
        EXPECT_FALSE(TryParseDecimal(text, value)) << Utf8FromUtf16(text);
        EXPECT_FALSE(TryParseDecimal(Utf8FromUtf16(text), value)) << Utf8FromUtf16(text);
    }
    EXPECT_FALSE(TryParseDecimal(std::string("5\0", 2), value));
}

}  // namespace
}  // namespace Common
