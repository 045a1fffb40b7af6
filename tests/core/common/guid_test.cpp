/*
 * Checks that a Guid survives the way to text and back, that a refused text leaves the old value,
 * and that generated ones differ but for their version and variant bits.
 */
#include "core/common/guid.h"

#include <gtest/gtest.h>

#include "core/text/format.h"

namespace Common {
namespace {

const Guid kGuid = {0x12345678, 0x9ABC, 0xDEF0, {1, 2, 3, 4, 5, 6, 7, 8}};

TEST(Guid, HasATextThatReadsBack) {
    EXPECT_EQ(Format(u"{0} {1}", kGuid, Guid()),
              u"12345678-9ABC-DEF0-0102-030405060708 00000000-0000-0000-0000-000000000000");
    // Lower case and a closing brace behind the 36 characters are accepted, while the next test
    // refuses a text with an opening brace.
    EXPECT_EQ(ParseGuidOrNull("12345678-9abc-def0-0102-030405060708}"), kGuid);
    EXPECT_EQ(ParseGuidOrNull(String(u"12345678-9ABC-DEF0-0102-030405060708")), kGuid);
}

TEST(Guid, StaysAsItWasWhenATextIsNone) {
    for (const char* text :
         {"", "{12345678-9ABC-DEF0-0102-030405060708}", "12345678-9ABC-0102-030405060708",
          "12345678-9ABC-DEF0-0102-0304050607"}) {
        Guid guid = kGuid;
        EXPECT_FALSE(guid.FromString(text)) << text;
        EXPECT_EQ(guid, kGuid) << text;
        EXPECT_FALSE(IsGuidNotNull(ParseGuidOrNull(text))) << text;
    }
}

TEST(Guid, IsRandomButForVersionAndVariant) {
    Guid first, second;
    EXPECT_TRUE(first.Generate());
    EXPECT_TRUE(second.Generate());
    EXPECT_NE(first, second);
    // Index 14 starts the third group (8 + 1 + 4 + 1) and index 19 the fourth, whose leading bits
    // 10 leave 8, 9, A or B.
    EXPECT_EQ(first.ToString()[14], '4');
    EXPECT_NE(std::string("89AB").find(first.ToString()[19]), std::string::npos);
}

}  // namespace
}  // namespace Common
