#pragma once

#include <pthread.h>

#include <cstdint>

namespace Common {

// The calling thread's POSIX handle.
inline uint64_t GetCurrentThreadId() { return pthread_self(); }

// A re-entrant mutex: its owner may lock it again, and every lock needs its own unlock. A static
// one is usable before its constructor has run and until the very end of the process.
class Mutex {
public:
    constexpr Mutex() = default;
    Mutex(const Mutex&) = delete;
    Mutex& operator=(const Mutex&) = delete;

    void Lock() { pthread_mutex_lock(&mutex_); }
    bool TryLock() { return pthread_mutex_trylock(&mutex_) == 0; }
    void Unlock();  // by another thread than the owner: a safe assertion

private:
    pthread_mutex_t mutex_ = PTHREAD_RECURSIVE_MUTEX_INITIALIZER_NP;
};

// Holds a lock for a scope; null is allowed and holds nothing.
template <class Lockable>
class LockGuard {
public:
    explicit LockGuard(Lockable& lock) : LockGuard(&lock) {}
    explicit LockGuard(Lockable* lock) : lock_(lock) {
        if (lock_) lock_->Lock();
    }
    LockGuard(const LockGuard&) = delete;
    LockGuard& operator=(const LockGuard&) = delete;
    ~LockGuard() {
        if (lock_) lock_->Unlock();
    }

private:
    Lockable* const lock_;
};

// Gives up one hold of a lock for a scope, to wait or to call out of the guarded region.
template <class Lockable>
class UnlockGuard {
public:
    explicit UnlockGuard(Lockable& lock) : lock_(lock) { lock_.Unlock(); }
    UnlockGuard(const UnlockGuard&) = delete;
    UnlockGuard& operator=(const UnlockGuard&) = delete;
    ~UnlockGuard() { lock_.Lock(); }

private:
    Lockable& lock_;
};

using MutexGuard = LockGuard<Mutex>;

}  // namespace Common
