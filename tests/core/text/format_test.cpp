#include "core/text/format.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <limits>

namespace Common {
namespace {

TEST(Format, ReplacesPlaceholdersByTheirIndex) {
    const struct {
        const char* format;
        const char* expected;
    } cases[] = {
        {"{1}-{0}-{1}", "B-{0}-B"},  // with {0} standing for the text "{0}"
        {"{{0}}", "{{0}}"},
        {"{x}{1}", "{x}B"},
        {"{0x}{1}", "{0x}B"},
        {"{1{1}", "{1B"},
        {"{12", "{12"},
        {"{1}{5}{1}", "B{5}{1}"},
        {"{007}", "{007}"},
        {"{01}", "B"},
        {"{", "{"},
        {"", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(FormatNarrow(c.format, "{0}", "B"), c.expected) << c.format;
        EXPECT_EQ(Format(AsciiToWide(c.format), "{0}", u"B"), AsciiToWide(c.expected)) << c.format;
    }
}

TEST(Format, GivesEachKindOfValueItsText) {
    const char* const null_text = nullptr;
    enum Colour { Red = 3 };
    EXPECT_EQ(Format(u"{0} {1} {2} {3} {4}", static_cast<signed char>(-1),
                     static_cast<unsigned char>(200), true, Red, null_text),
              u"-1 200 1 3 ");
    EXPECT_EQ(Format(u"{0} {1} {2}", 0.1, 1e20, 123456789.0), u"0.1 1e+20 1.23457e+08");
    EXPECT_EQ(ToString(std::numeric_limits<int64_t>::min()), "-9223372036854775808");
    EXPECT_EQ(ToString(std::numeric_limits<uint64_t>::max()), "18446744073709551615");
    EXPECT_EQ(ToUtf16String(std::string("\xC3\xA9z\0x", 5)), u"\u00E9z") << "up to the first zero";
    EXPECT_EQ(FormatNarrow("{0}", String(u"\u00E9")), "\xC3\xA9");
}

}  // namespace
}  // namespace Common
