#include "core/threads/event.h"

#include <gtest/gtest.h>

#include "support/blocked_call.h"

namespace Common {
namespace {

TEST(Event, IsKeptOrUsedUpByAWait) {
    for (const bool manual_reset : {false, true}) {
        Event event(manual_reset, true);
        EXPECT_TRUE(event.Wait());
        EXPECT_EQ(event.Wait(0), manual_reset);
        event.Set();
        event.Set();
        EXPECT_TRUE(event.Wait(0));
        EXPECT_EQ(event.Wait(1), manual_reset);
        event.Set();
        event.Reset();
        EXPECT_FALSE(event.Wait(0));
    }
}

TEST(Event, WithAutoResetReleasesOneWaiterASet) {
    Event event(false, false);
    auto timed_out = BlockedCall([&] { return event.Wait(20); });
    auto first = BlockedCall([&] { return event.Wait(); });
    auto second = BlockedCall([&] { return event.Wait(); });
    EXPECT_FALSE(timed_out.get());

    event.Set();
    EXPECT_TRUE(first.get());
    EXPECT_TRUE(IsBlocked(second));

    auto third = BlockedCall([&] { return event.Wait(); });
    event.Set();
    event.Set();  // may not be lost in the first
    EXPECT_TRUE(second.get());
    EXPECT_TRUE(third.get());
    EXPECT_FALSE(event.Wait(0));
}

TEST(Event, WithManualResetReleasesAllWaitersEvenWhenResetAtOnce) {
    Event event(true, false);
    auto first = BlockedCall([&] { return event.Wait(); });
    auto second = BlockedCall([&] { return event.Wait(10000); });
    event.Set();
    event.Reset();
    EXPECT_TRUE(first.get());
    EXPECT_TRUE(second.get());
    EXPECT_FALSE(event.Wait(0));
}

}  // namespace
}  // namespace Common
