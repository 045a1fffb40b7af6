#include "backup/period_length.h"

#include <gtest/gtest.h>

namespace Backup::Utils {
namespace {

TEST(TimePeriod, IsCountedInWholeSeconds) {
    EXPECT_EQ(GetPeriodSeconds({0, 1500}), 1);
    EXPECT_EQ(GetPeriodSeconds({1, 30}), 30);
    EXPECT_EQ(GetPeriodSeconds({4, 1}), 86400);
    EXPECT_EQ(GetPeriodSeconds({6, 2}), 5'184'000);
    EXPECT_EQ(GetPeriodSeconds({7, ~0u}), 31'536'000 * int64_t{~0u});
    EXPECT_EQ(GetPeriodSeconds({8, 5}), 5);
}

}  // namespace
}  // namespace Backup::Utils
