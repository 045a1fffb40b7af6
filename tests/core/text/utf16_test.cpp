#include "core/text/utf16.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(Utf16, ReadsUtf8AndReportsWhatIsIllFormed) {
    const struct {
        const char* bytes;
        String expected;
        bool well_formed;
    } cases[] = {
        {"a\xC3\xA9\xF0\x9F\x98\x80", u"a\u00E9\xD83D\xDE00", true},
        {"\xED\xA0\xBD", u"\xD83D", true},  // the form of an unpaired surrogate
        {"\xC0\x80", String(1, u'\0'), false},
        {"\xE2\x82", u"\uFFFD\uFFFD", false},
        {"\x80\x41", u"\uFFFD\x0041", false},
        {"\xF4\x90\x80\x80", u"\uFFFD\uFFFD\uFFFD\uFFFD", false},
        {"\xF0\x80\x80\x41", u"\uFFFD\uFFFD\uFFFD\x0041", false},
        {"\xFF", u"\uFFFD", false},
    };
    for (const auto& c : cases) {
        String out = u"old";
        EXPECT_EQ(ConvertUtf8ToUtf16(out, c.bytes), c.well_formed) << c.bytes;
        EXPECT_EQ(out, c.expected) << c.bytes;
    }
}

TEST(Utf16, WritesEveryTextSoThatItComesBack) {
    const String text = u"a\u00E9\u20AC\xD83D\xDE00\xD83D\x0041\xDE00";
    const std::string bytes = Utf8FromUtf16(text);
    EXPECT_EQ(bytes, "a\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80\xED\xA0\xBD\x41\xED\xB8\x80");
    EXPECT_EQ(Utf16FromUtf8(bytes), text);

    std::string cut;
    ConvertUtf16ToUtf8(cut, u"\xD83D\xDE00", 1);
    EXPECT_EQ(cut, "\xED\xA0\xBD") << "the limit parts the pair";
}

TEST(Utf16, TakesNullForAnEmptyText) {
    EXPECT_EQ(Utf8FromUtf16(nullptr), "");
    EXPECT_EQ(Utf16FromUtf8(nullptr), u"");
    EXPECT_EQ(AsciiToWide("\xE9"), u"\u00E9");
    EXPECT_EQ(WideToAscii(u"\u20AC"), "\xAC");
}

}  // namespace
}  // namespace Common
