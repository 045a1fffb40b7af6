#include "core/text/case_mapping.h"

#include <gtest/gtest.h>
#include <unicode/locid.h>

namespace Common {
namespace {

TEST(CaseMapping, FollowsUnicodeBeyondAscii) {
    String text(u"stra\u00DFe \u00E9\U00010428\0z", 12);
    EXPECT_TRUE(ToUpperCase(text));
    EXPECT_EQ(text, String(u"STRASSE \u00C9\U00010400\0Z", 13));
    EXPECT_TRUE(ToLowerCase(text));
    EXPECT_EQ(text, String(u"strasse \u00E9\U00010428\0z", 13));
}

TEST(CaseMapping, IsTheSameInAllLanguages) {
    const icu::Locale before;
    UErrorCode status = U_ZERO_ERROR;
    icu::Locale::setDefault("tr", status);
    String upper = u"*.ini", lower = u"*.INI";
    ToUpperCase(upper);
    ToLowerCase(lower);
    icu::Locale::setDefault(before, status);
    EXPECT_EQ(upper, u"*.INI");
    EXPECT_EQ(lower, u"*.ini");
}

}  // namespace
}  // namespace Common
