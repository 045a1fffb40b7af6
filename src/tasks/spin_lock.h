#pragma once

#include <mutex>

#include "core/threads/mutex.h"

namespace VizOdiziv {

// Not recursive; waiting threads sleep.
class SpinLock {
public:
    void Lock() { mutex_.lock(); }
    void Unlock() { mutex_.unlock(); }

private:
    std::mutex mutex_;
};

using ScopedSpinLock = Common::LockGuard<SpinLock>;
using ScopedUnlock = Common::UnlockGuard<SpinLock>;

}  // namespace VizOdiziv
