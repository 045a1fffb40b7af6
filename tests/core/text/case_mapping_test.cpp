#include "core/text/case_mapping.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(CaseMapping, FollowsUnicodeBeyondAscii) {
    String text(u"stra\u00DFe \u00E9\U00010428\0z", 12);
    EXPECT_TRUE(ToUpperCase(text));
    EXPECT_EQ(text, String(u"STRASSE \u00C9\U00010400\0Z", 13));
    EXPECT_TRUE(ToLowerCase(text));
    EXPECT_EQ(text, String(u"strasse \u00E9\U00010428\0z", 13));
}

}  // namespace
}  // namespace Common
