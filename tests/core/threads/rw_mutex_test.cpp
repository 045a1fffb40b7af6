#include "core/threads/rw_mutex.h"

#include <gtest/gtest.h>

#include <array>
#include <optional>
#include <vector>

#include "core/common/tracing.h"
#include "support/blocked_call.h"

namespace Common {
namespace {

TEST(RWMutex, KeepsOthersOutUntilTheLastNestedUnlock) {
    RWMutex mutex;
    mutex.LockExclusive();
    mutex.LockExclusive();
    mutex.LockShared();
    auto reader = BlockedCall([&] {
        mutex.LockShared();
        mutex.UnlockShared();
    });
    mutex.UnlockShared();
    mutex.UnlockExclusive();
    EXPECT_TRUE(IsBlocked(reader));
    mutex.UnlockExclusive();
    reader.get();
}

TEST(RWMutex, MakesTheOnlyReaderTheWriter) {
    RWMutex mutex;
    mutex.LockShared();
    mutex.LockShared();
    mutex.LockExclusive();
    mutex.UnlockExclusive();

    auto writer = BlockedCall([&] {
        mutex.LockShared();
        mutex.LockExclusive();  // waits until this thread no longer reads
        mutex.UnlockExclusive();
        mutex.UnlockShared();
    });
    mutex.UnlockShared();
    EXPECT_TRUE(IsBlocked(writer));
    mutex.UnlockShared();
    writer.get();
}

TEST(RWMutex, ShowsReadersOnlyWholeWrites) {
    RWMutex mutex;
    std::array<int, 2> pair{};
    std::vector<std::future<void>> threads;
    for (int i = 0; i < 4; ++i)
        threads.push_back(std::async(std::launch::async, [&] {
            for (int round = 0; round < 500; ++round) {
                mutex.LockExclusive();
                ++pair[0];
                ++pair[1];
                mutex.UnlockExclusive();
                mutex.LockShared();
                EXPECT_EQ(pair[0], pair[1]);
                mutex.UnlockShared();
            }
        }));
    threads.clear();
    EXPECT_EQ(pair[0], 2000);
}

// Takes the lock whose misuse it traces.
class LockingTracer final : public TraceLogic {
public:
    explicit LockingTracer(RWMutex& mutex) : mutex_(mutex) { RegisterTraceLogic(*this); }

    void WriteText(int32_t, uint32_t, uint32_t, const String&) override {
        mutex_.LockExclusive();
        mutex_.UnlockExclusive();
    }
    void WriteError(int32_t, const Error&) override {}

private:
    RWMutex& mutex_;
};

TEST(RWMutexDeathTest, ReportsMisuseAndGoesOn) {
    EXPECT_EXIT(
        {
            std::optional<RWMutex> mutex(std::in_place);
            LockingTracer tracer(*mutex);
            mutex->UnlockShared();
            mutex->UnlockExclusive();
            mutex->LockExclusive();
            mutex.reset();
            _exit(0);
        },
        testing::ExitedWithCode(0), "is_reader(.|\n)*is_writer(.|\n)*waiting_ == 0");
}

}  // namespace
}  // namespace Common
