#include "backup/speed_config.h"

#include <gtest/gtest.h>

namespace Backup::Utils {
namespace {

TEST(SpeedLimit, IsAPercentageOrARate) {
    const struct {
        uint32_t mode, value;
        int64_t limit;
    } cases[] = {
        {0, 0, 0},
        {0, 50, -50},
        {0, 99, -99},
        {0, 100, 0},
        {0, 101, 0},
        {1, 8, 8192},
        {1, 5'000'000, 5'120'000'000},
        {2, 1, 0},
    };
    for (const auto& c : cases) EXPECT_EQ(GetSpeedLimit({c.mode, c.value}), c.limit) << c.value;
}

}  // namespace
}  // namespace Backup::Utils
