#include "tasks/speed_limiter.h"

#include <gtest/gtest.h>

namespace RemotingUtils {
namespace {

using namespace std::chrono_literals;

struct SpeedLimit : testing::Test {
    void Transfer(uint64_t bytes, std::chrono::milliseconds time) {
        limiter->BeginTransfer();
        now += time;
        limiter->EndTransfer(bytes);
    }

    std::chrono::steady_clock::time_point now{1h};
    const std::shared_ptr<SpeedLimitator> limiter = CreateSpeedLimitator([this] { return now; });
};

TEST_F(SpeedLimit, HoldsFromTheFirstTransferOn) {
    const struct {
        int64_t limit;
        std::chrono::milliseconds time, pause;  // of a transfer of 1000 bytes
    } cases[] = {{0, 10ms, 0ms},  {1000, 10ms, 990ms}, {1000, 2s, 0ms}, {-20, 10ms, 40ms},
                 {-90, 9ms, 1ms}, {-1, 1s, 99s},       {-50, 3h, 2min}, {10'000'000'000, 0ms, 0ms},
                 {1, 0ms, 1000s}};
    for (const auto& [limit, time, pause] : cases) {
        limiter->SetSpeedLimit(limit);
        EXPECT_EQ(limiter->Throttle(), 0ms);
        for (int i = 0; i < 3; ++i) {
            Transfer(1000, time);
            EXPECT_EQ(limiter->Throttle(), pause) << limit;
            now += pause;
        }
    }
}

TEST_F(SpeedLimit, MakesUpForNoTimeThatWasNotUsed) {
    limiter->SetSpeedLimit(1000);
    Transfer(1000, 10ms);
    now += 5h;
    Transfer(1000, 10ms);
    EXPECT_EQ(limiter->Throttle(), 990ms);
    Transfer(1000, 10ms);
    EXPECT_EQ(limiter->Throttle(), 1980ms) << "began too soon";
}

}  // namespace
}  // namespace RemotingUtils
