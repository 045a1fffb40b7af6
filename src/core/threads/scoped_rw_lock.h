#pragma once

#include "core/threads/rw_mutex.h"

namespace Common {

// Holds a mutex for a scope, on one thread.
template <void (RWMutex::*Lock)(), void (RWMutex::*Unlock)()>
class ScopedRWLock {
public:
    explicit ScopedRWLock(RWMutex& mutex) : mutex_(mutex) { (mutex_.*Lock)(); }
    ScopedRWLock(const ScopedRWLock&) = delete;
    ScopedRWLock& operator=(const ScopedRWLock&) = delete;
    ~ScopedRWLock() { (mutex_.*Unlock)(); }

private:
    RWMutex& mutex_;
};

using ScopedSharedLock = ScopedRWLock<&RWMutex::LockShared, &RWMutex::UnlockShared>;
using ScopedExclusiveLock = ScopedRWLock<&RWMutex::LockExclusive, &RWMutex::UnlockExclusive>;

}  // namespace Common
