#pragma once

#include "core/threads/mutex.h"

namespace Common {

using RecursiveLock = Mutex;
using RecursiveLockGuard = MutexGuard;

// Gives up one hold of the lock for a scope, to call out of a guarded region.
class RecursiveUnlockGuard {
public:
    explicit RecursiveUnlockGuard(RecursiveLock& lock) : lock_(lock) { lock_.Unlock(); }
    RecursiveUnlockGuard(const RecursiveUnlockGuard&) = delete;
    RecursiveUnlockGuard& operator=(const RecursiveUnlockGuard&) = delete;
    ~RecursiveUnlockGuard() { lock_.Lock(); }

private:
    RecursiveLock& lock_;
};

}  // namespace Common
