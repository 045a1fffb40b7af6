#include "core/text/decimal.h"

#include <gtest/gtest.h>

namespace Common {
namespace {

TEST(Decimal, IsReadFromTheStartOfAnyText) {
    EXPECT_EQ(ParseDecimal(u"42abc"), 42u);
    EXPECT_EQ(ParseDecimal(u" -1"), 0xFFFFFFFFFFFFFFFF);
    EXPECT_EQ(ParseDecimal(u"99999999999999999999"), 0xFFFFFFFFFFFFFFFF);
    EXPECT_EQ(ParseDecimal(u"x1"), 0u);
    EXPECT_EQ(ParseDecimal("12345", 3), 123u);
    EXPECT_EQ(ParseDecimal("12", 100), 12u);
    EXPECT_EQ(ParseDecimal((std::string(62, '0') + "123").c_str(), 100), 1u) << "63 characters";
}

}  // namespace
}  // namespace Common
