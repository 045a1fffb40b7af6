#include "tasks/speed_limiter.h"

#include <gtest/gtest.h>

#include <thread>

namespace RemotingUtils {
namespace {

using namespace std::chrono_literals;

void Transfer(SpeedLimitator& limiter, uint64_t bytes) {
    limiter.BeginTransfer();
    std::this_thread::sleep_for(3ms);
    limiter.EndTransfer(bytes);
}

auto TimeOfThrottle(SpeedLimitator& limiter, int calls = 1) {
    const auto start = std::chrono::steady_clock::now();
    while (calls-- > 0) limiter.Throttle();
    return std::chrono::steady_clock::now() - start;
}

// A thousand pauses of any length take far longer.
bool IsFree(SpeedLimitator& limiter) { return TimeOfThrottle(limiter, 1000) < 5s; }

TEST(SpeedLimitator, PausesLongerWhileTooFastAndShorterWhileTooSlow) {
    const auto limiter = CreateSpeedLimitator(1ms);
    for (int i = 0; i < 2; ++i) Transfer(*limiter, 1'000'000);
    EXPECT_TRUE(IsFree(*limiter)) << "no limit yet";

    limiter->SetSpeedLimit(1000);
    Transfer(*limiter, 1'000'000);  // opens the first window
    EXPECT_TRUE(IsFree(*limiter));
    Transfer(*limiter, 1'000'000);
    EXPECT_GE(TimeOfThrottle(*limiter), 10ms);
    EXPECT_GE(TimeOfThrottle(*limiter), 20ms);
    EXPECT_GE(TimeOfThrottle(*limiter), 30ms);
    Transfer(*limiter, 1);
    EXPECT_GE(TimeOfThrottle(*limiter), 20ms);
    EXPECT_TRUE(IsFree(*limiter));
}

TEST(SpeedLimitator, MeasuresTheTransfersForARelativeLimit) {
    const auto limiter = CreateSpeedLimitator(1ms);
    limiter->SetSpeedLimit(-1);
    for (int i = 0; i < 4; ++i) Transfer(*limiter, 10'000'000);
    EXPECT_TRUE(IsFree(*limiter)) << "not measured yet";
    Transfer(*limiter, 10'000'000);
    EXPECT_GE(TimeOfThrottle(*limiter), 10ms);
    EXPECT_GE(TimeOfThrottle(*limiter), 20ms);
}

}  // namespace
}  // namespace RemotingUtils
