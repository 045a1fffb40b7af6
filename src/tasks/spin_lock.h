#pragma once

#include <mutex>

namespace VizOdiziv {

// Not recursive. Some hold it while they read a database, so waiting threads sleep.
class SpinLock {
public:
    void Lock() { mutex_.lock(); }
    void Unlock() { mutex_.unlock(); }

private:
    std::mutex mutex_;
};

// Holds a lock for a scope; null holds nothing.
class ScopedSpinLock {
public:
    explicit ScopedSpinLock(SpinLock& lock) : ScopedSpinLock(&lock) {}
    explicit ScopedSpinLock(SpinLock* lock) : lock_(lock) {
        if (lock_) lock_->Lock();
    }
    ScopedSpinLock(const ScopedSpinLock&) = delete;
    ScopedSpinLock& operator=(const ScopedSpinLock&) = delete;
    ~ScopedSpinLock() {
        if (lock_) lock_->Unlock();
    }

private:
    SpinLock* const lock_;
};

// Gives up a lock that this thread holds for a scope, to wait or to call out of it.
class ScopedUnlock {
public:
    explicit ScopedUnlock(SpinLock& lock) : lock_(lock) { lock_.Unlock(); }
    ScopedUnlock(const ScopedUnlock&) = delete;
    ScopedUnlock& operator=(const ScopedUnlock&) = delete;
    ~ScopedUnlock() { lock_.Lock(); }

private:
    SpinLock& lock_;
};

}  // namespace VizOdiziv
