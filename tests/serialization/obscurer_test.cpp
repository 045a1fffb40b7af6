#include "serialization/obscurer.h"

#include <gtest/gtest.h>

namespace Serialization {
namespace {

using Common::String;
using Bytes = std::vector<uint8_t>;

const auto obscurer = CreateBlowfishObscurer();

// The expected values come from another program's Blowfish.
TEST(Obscurer, GivesWhatOtherAgentsRead) {
    const String text = u"p\u00E4ss";
    EXPECT_EQ(ObscureProtectedValue(text), u"ABZ3Qt15y9Q0521vpJiLcT+x14cCOFb/L0LROT4s");
    EXPECT_EQ(ObscureProtectedValue(u""), u"ABZ3Qt15y9Q0521vpJiLcT+x14cCOA==");

    const std::string clear = "twelve bytes";
    const Bytes bytes(clear.begin(), clear.end());
    const Bytes obscured = {0x04, 0x61, 0x60, 0x2E, 0xC4, 0x1C, 0x9F, 0xB6, 0xAC, 0x2F, 0x90, 0x58};
    EXPECT_EQ(obscurer->ObscureBytes(bytes), obscured);
    EXPECT_EQ(obscurer->UnobscureBytes(obscured), bytes);
    EXPECT_EQ(obscurer->ObscureBytes({}), Bytes());
}

TEST(Obscurer, GivesBackEveryText) {
    for (const String& text : {String(), String(u"a\0\xD800z", 4), String(1000, u'\u4E2D')})
        EXPECT_EQ(obscurer->UnobscureText(obscurer->ObscureText(text)), text);

    // Spaces don't count, and of each unit only the low byte.
    EXPECT_EQ(obscurer->UnobscureText(u"\u0141BZ3Qt15y9Q0521v\r\n pJiLcT+x14cCOFb/L0LROT4s"),
              u"p\u00E4ss");
}

TEST(Obscurer, MakesAnEmptyTextOfRubbish) {
    for (const String text : {
             u"",
             u"*",
             u"ABZ3Qt15y9Q0521vpJiLcT+x14cCOA=",       // cut in the padding
             u"ABZ3Qt15y9Q0521vpJiLcT+x14cCOFb/L0LR",  // an odd number of bytes
             u"ABZ3Qt15",                              // less than the marker
             u"\u0180BZ3Qt15y9Q0521vpJiLcT+x14cCOFb/L0LROT4s",
         })
        EXPECT_EQ(obscurer->UnobscureText(text), u"") << Common::Utf8FromUtf16(text);
}

}  // namespace
}  // namespace Serialization
