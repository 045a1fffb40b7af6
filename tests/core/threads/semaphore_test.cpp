#include "core/threads/semaphore.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "core/common/error.h"
#include "core/common/error_record.h"
#include "support/blocked_call.h"

namespace Common {
namespace {

TEST(Semaphore, LetsThroughAsManyAsItCounts) {
    Semaphore semaphore(1);
    EXPECT_TRUE(semaphore.Wait());
    EXPECT_FALSE(semaphore.Wait(0));
    EXPECT_FALSE(semaphore.Wait(1));

    auto waiting = BlockedCall([&] { return semaphore.Wait(); });
    auto timed = BlockedCall([&] { return semaphore.Wait(10000); });
    semaphore.Signal(3);
    EXPECT_TRUE(waiting.get());
    EXPECT_TRUE(timed.get());
    EXPECT_TRUE(semaphore.Wait(0));
    EXPECT_FALSE(semaphore.Wait(0));
}

TEST(Semaphore, ThrowsWhenItCannotCountThatFar) {
    Semaphore full(0x7FFFFFFF);
    const struct {
        std::function<void()> call;
        uint32_t code;
        uint32_t reason;
        const char* function;
    } cases[] = {
        {[] { Semaphore(0xFFFFFFFF); }, 0x14, EINVAL, "Semaphore"},
        {[&] { full.Signal(); }, 0x15, EOVERFLOW, "Signal"},
    };
    for (const auto& c : cases) {
        try {
            c.call();
            ADD_FAILURE() << c.function;
        } catch (const Error& error) {
            EXPECT_EQ(error.GetCode(), c.code);
            EXPECT_EQ(error.GetReason().GetRecord()->size, c.reason);
            EXPECT_STREQ(error.GetLocation().function, c.function);
        }
    }
}

}  // namespace
}  // namespace Common
