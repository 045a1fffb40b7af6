#include "core/threads/rw_mutex.h"

#include "core/common/safe_assert.h"
#include "core/threads/mutex.h"

namespace Common {

RWMutex::~RWMutex() { SAFE_ASSERT(writer_ == 0 && waiting_ == 0); }

template <class Condition>
void RWMutex::WaitUntil(std::unique_lock<std::mutex>& lock, Condition condition) {
    ++waiting_;
    unlocked_.wait(lock, condition);
    --waiting_;
}

void RWMutex::LockShared() {
    const uint64_t self = GetCurrentThreadId();
    std::unique_lock lock(mutex_);
    WaitUntil(lock, [&] { return writer_ == 0 || writer_ == self; });
    readers_.insert(self);
}

// Misuse is reported without the inner mutex: those who trace the report may use this lock.
void RWMutex::UnlockShared() {
    std::unique_lock lock(mutex_);
    const auto hold = readers_.find(GetCurrentThreadId());
    const bool is_reader = hold != readers_.end();
    if (is_reader) {
        readers_.erase(hold);
        unlocked_.notify_all();
    }
    lock.unlock();
    SAFE_ASSERT(is_reader);
}

void RWMutex::LockExclusive() {
    const uint64_t self = GetCurrentThreadId();
    std::unique_lock lock(mutex_);
    WaitUntil(lock, [&] {
        return writer_ == self || (writer_ == 0 && readers_.count(self) == readers_.size());
    });
    writer_ = self;
    ++writer_holds_;
}

void RWMutex::UnlockExclusive() {
    std::unique_lock lock(mutex_);
    const bool is_writer = writer_ == GetCurrentThreadId();
    if (is_writer && --writer_holds_ == 0) {
        writer_ = 0;
        unlocked_.notify_all();
    }
    lock.unlock();
    SAFE_ASSERT(is_writer);
}

}  // namespace Common
