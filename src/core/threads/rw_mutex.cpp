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

void RWMutex::UnlockShared() {
    const std::lock_guard lock(mutex_);
    const auto hold = readers_.find(GetCurrentThreadId());
    SAFE_ASSERT(hold != readers_.end());
    if (hold == readers_.end()) return;
    readers_.erase(hold);
    unlocked_.notify_all();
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
    const std::lock_guard lock(mutex_);
    SAFE_ASSERT(writer_ == GetCurrentThreadId());
    if (writer_ != GetCurrentThreadId() || --writer_holds_ > 0) return;
    writer_ = 0;
    unlocked_.notify_all();
}

}  // namespace Common
