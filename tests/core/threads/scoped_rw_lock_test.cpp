#include "core/threads/scoped_rw_lock.h"

#include <gtest/gtest.h>

#include "support/blocked_call.h"

namespace Common {
namespace {

TEST(ScopedRWLock, HoldsTheMutexForItsScope) {
    RWMutex mutex;
    const auto read = [&] { const ScopedSharedLock lock(mutex); };
    const auto write = [&] { const ScopedExclusiveLock lock(mutex); };
    std::future<void> reader, writer;
    {
        const ScopedExclusiveLock lock(mutex);
        reader = BlockedCall(read);
        EXPECT_TRUE(IsBlocked(reader));
    }
    reader.get();
    {
        const ScopedSharedLock lock(mutex);
        BlockedCall(read).get();
        writer = BlockedCall(write);
        EXPECT_TRUE(IsBlocked(writer));
    }
    writer.get();
}

}  // namespace
}  // namespace Common
