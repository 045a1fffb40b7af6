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

// Holds a mutex for a scope; a null mutex is allowed and holds nothing.
class MutexGuard {
public:
    explicit MutexGuard(Mutex& mutex) : MutexGuard(&mutex) {}
    explicit MutexGuard(Mutex* mutex) : mutex_(mutex) {
        if (mutex_) mutex_->Lock();
    }
    MutexGuard(const MutexGuard&) = delete;
    MutexGuard& operator=(const MutexGuard&) = delete;
    ~MutexGuard() {
        if (mutex_) mutex_->Unlock();
    }

private:
    Mutex* mutex_;
};

}  // namespace Common
