#include "core/text/number_text.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(NumberText, WritesFixedFormats) {
    EXPECT_EQ(DecimalText(4294967295u), u"4294967295");
    EXPECT_EQ(DecimalText(0u, kSpacesBefore), u"         0");
    EXPECT_EQ(DecimalText(42u, kSpacesAfter), u"42        ");
    EXPECT_EQ(DecimalText(uint64_t{42}, kSpacesBefore), String(18, u' ') + u"42");

    EXPECT_EQ(HexadecimalText(uint8_t{0x3C}), u"3C");
    EXPECT_EQ(HexadecimalText(uint8_t{0x3C}, kPrefix0x | kCapitalMarks), u"0X3C");
    EXPECT_EQ(HexadecimalText(uint8_t{0x3C}, kSuffixH), u"03Ch");
    EXPECT_EQ(HexadecimalText(0xABCu), u"00000ABC");
}

TEST(NumberText, IsReadInDecimalAndHexadecimalForms) {
    const struct {
        String text;
        uint8_t base;
        uint64_t value;
    } numbers[] = {
        {u"42", 10, 42},  {u"  42  ", 10, 42}, {u"18446744073709551615", 10, ~uint64_t{0}},
        {u"ff", 16, 255}, {u"0x1F", 10, 31},   {u"00X1f ", 10, 31},
        {u"1Fh", 10, 31}, {u"12H ", 10, 18},
    };
    uint64_t value = 0;
    for (const auto& c : numbers) {
        EXPECT_TRUE(ParseNumberText(value, c.text, c.base)) << Utf8FromUtf16(c.text);
        EXPECT_EQ(value, c.value) << Utf8FromUtf16(c.text);
    }

    for (const String text :
         {u"", u" ", u"1F", u"4 2", u"0x", u"x1", u"1x1", u"0x0x1", u"h", u"1 h", u"1hh", u"0x1Fh",
          u"+1", u"-1", u"\t1", u"\u0661", u"1\u0130", u"18446744073709551616"}) {
        value = 7;
        EXPECT_FALSE(ParseNumberText(value, text, 10)) << Utf8FromUtf16(text);
        EXPECT_EQ(value, 0u) << Utf8FromUtf16(text);
    }
    EXPECT_FALSE(ParseNumberText(value, u"0x10", 16));
    EXPECT_FALSE(ParseNumberText(value, u"10h", 16));
}

TEST(NumberText, ReadsPlainDecimalNumbersAlone) {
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

TEST(NumberText, IsReadFromTheStartOfAnyText) {
    EXPECT_EQ(ParseDecimal(u"42abc"), 42u);
    EXPECT_EQ(ParseDecimal(u" -1"), 0xFFFFFFFFFFFFFFFF);
    EXPECT_EQ(ParseDecimal(u"99999999999999999999"), 0xFFFFFFFFFFFFFFFF);
    EXPECT_EQ(ParseDecimal(u"x1"), 0u);
    EXPECT_EQ(ParseDecimal("12345", 3), 123u);
    EXPECT_EQ(ParseDecimal("12", 100), 12u);
    EXPECT_EQ(ParseDecimal((std::string(62, '0') + "123").c_str(), 100), 1u) << "63 characters";
}

TEST(NumberText, JoinsTheFourPartsOfAVersion) {
    EXPECT_EQ(VersionRecord(15, 0, 28500, 4294967295).Text, "15.0.28500.4294967295");
}

}  // namespace
}  // namespace Common
