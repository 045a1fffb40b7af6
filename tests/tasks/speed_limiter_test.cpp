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

TEST(SpeedLimitator, PausesLongerWhileTooFastAndShorterWhileTooSlow) {
    const auto limiter = CreateSpeedLimitator(1ms);
    for (int i = 0; i < 2; ++i) Transfer(*limiter, 1'000'000);
    EXPECT_EQ(limiter->Throttle(), 0ms) << "no limit yet";

    limiter->SetSpeedLimit(1000);
    Transfer(*limiter, 1'000'000);  // opens the first window
    EXPECT_EQ(limiter->Throttle(), 0ms);
    Transfer(*limiter, 1'000'000);
    EXPECT_EQ(limiter->Throttle(), 10ms);
    EXPECT_EQ(limiter->Throttle(), 20ms);
    EXPECT_EQ(limiter->Throttle(), 30ms);
    Transfer(*limiter, 1);
    EXPECT_EQ(limiter->Throttle(), 20ms);
    EXPECT_EQ(limiter->Throttle(), 10ms);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(limiter->Throttle(), 0ms);
}

TEST(SpeedLimitator, MeasuresTheTransfersForARelativeLimit) {
    const auto limiter = CreateSpeedLimitator(1ms);
    limiter->SetSpeedLimit(-1);
    for (int i = 0; i < 4; ++i) Transfer(*limiter, 10'000'000);
    EXPECT_EQ(limiter->Throttle(), 0ms) << "not measured yet";
    Transfer(*limiter, 10'000'000);
    EXPECT_EQ(limiter->Throttle(), 10ms);
    EXPECT_EQ(limiter->Throttle(), 20ms);
}

}  // namespace
}  // namespace RemotingUtils
