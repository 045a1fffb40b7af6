#include "core/text/code_page.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(CodePage, ConvertsOemTextUpToItsEnd) {
    String text = u"old";
    EXPECT_TRUE(OemToUtf16(text, "\x82\xE1\xD5z", 3));
    EXPECT_EQ(text, u"\u00E9\u00DF\u0131");
    EXPECT_TRUE(OemToUtf16(text, "a\0b", 3));
    EXPECT_EQ(text, u"a");
    EXPECT_TRUE(OemToUtf16(text, "\0b", 2));
    EXPECT_EQ(text, u"");
}

}  // namespace
}  // namespace Common
