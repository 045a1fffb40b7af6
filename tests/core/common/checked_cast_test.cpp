#include "core/common/checked_cast.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(CheckedCast, RefusesWhatDoesNotFit) {
    EXPECT_EQ(CheckedCast<uint16_t>(uint64_t{65535}), 65535);
    EXPECT_EQ(CheckedCast<int8_t>(-128), -128);
    EXPECT_THROW(CheckedCast<uint64_t>(-1), Error);
    try {
        CheckedCast<uint16_t>(uint64_t{65536});
        ADD_FAILURE();
    } catch (const Error& error) {
        EXPECT_EQ(error.GetMessage(),
                  u"Value 65536 is out of range. Source type size: 8; Target type size: 2.");
        EXPECT_STREQ(error.GetLocation().function, "TestBody");
    }
}

}  // namespace
}  // namespace Common
