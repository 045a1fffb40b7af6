#include "core/text/base64.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

std::vector<uint8_t> Bytes(std::string_view text) { return {text.begin(), text.end()}; }

TEST(Base64, EncodesWithPadding) {
    const std::pair<std::string, std::string> cases[] = {
        {"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
        {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"\xFB\xFF\xBF", "+/+/"},
    };
    for (const auto& [bytes, text] : cases) {
        EXPECT_EQ(Base64EncodeNarrow(Bytes(bytes)), text);
        EXPECT_EQ(Base64Encode(Bytes(bytes)), AsciiToWide(text.c_str()));
        EXPECT_EQ(Base64Decode(text), Bytes(bytes));
        EXPECT_EQ(Base64EncodedLength(bytes.size()), text.size());
    }
}

TEST(Base64, DecodesOnlyWholeGroupsWithWhiteSpace) {
    for (const char* text : {"Zm9v\r\n", " Z m\t9 v ", "Zm 9v"})
        EXPECT_EQ(Base64Decode(text), Bytes("foo")) << text;
    EXPECT_EQ(Base64Decode("Zm9="), Bytes("fo")) << "the last bits don't count";
    EXPECT_EQ(Base64Decode("Zg= = "), Bytes("f"));

    for (const char* text : {"Zg=", "Zg", "Z", "Z===", "=", "====", "Zg==Zg==", "Zm9v=", "Zg===",
                             "Zg=a", "Zm9v!", "Zm9-", "Zm9v\xC3"})
        EXPECT_FALSE(Base64Decode(text)) << text;
    EXPECT_FALSE(Base64Decode(u"Zm9\u0176")) << "whose low byte is a digit";
}

}  // namespace
}  // namespace Common
