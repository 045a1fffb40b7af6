#include "core/threads/mutex.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "core/threads/recursive_lock.h"

namespace Common {
namespace {

bool CanOthersLock(Mutex& mutex) {
    bool locked = false;
    std::thread([&] {
        locked = mutex.TryLock();
        if (locked) mutex.Unlock();
    }).join();
    return locked;
}

TEST(Mutex, IsFreeAfterAsManyUnlocksAsLocks) {
    Mutex mutex;
    {
        const MutexGuard guard(mutex), nothing(nullptr);
        EXPECT_TRUE(mutex.TryLock());
        mutex.Unlock();
        EXPECT_FALSE(CanOthersLock(mutex));
        {
            const RecursiveUnlockGuard unlocked(mutex);
            EXPECT_TRUE(CanOthersLock(mutex));
        }
        EXPECT_FALSE(CanOthersLock(mutex));
    }
    EXPECT_TRUE(CanOthersLock(mutex));
}

TEST(MutexDeathTest, ReportsAnUnlockByAnotherThread) {
    Mutex mutex;
    EXPECT_DEATH(
        {
            mutex.Unlock();
            std::fputs("went on", stderr);
            std::abort();
        },
        "Probably unlock from non-owner thread!(.|\n)*went on");
}

}  // namespace
}  // namespace Common
