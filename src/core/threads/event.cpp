#include "core/threads/event.h"

#include <chrono>
#include <condition_variable>

#include "core/common/safe_assert.h"

namespace Common {

// One waiting thread, in the queue as long as it waits. It has a mark of its own: a Reset or a
// second Set right after the first must not take back what the first released.
struct Event::Waiter {
    explicit Waiter(std::vector<Waiter*>& waiters) : queue(waiters) { queue.push_back(this); }
    ~Waiter() { std::erase(queue, this); }

    std::vector<Waiter*>& queue;
    std::condition_variable changed;
    bool released = false;
};

Event::~Event() {
    const std::lock_guard lock(mutex_);
    SAFE_ASSERT(waiters_.empty() || !"Destroying Event which is being Wait()'ed for");
}

void Event::Set() {
    const std::lock_guard lock(mutex_);
    signalled_ = true;
    for (Waiter* waiter : waiters_) {
        if (waiter->released) continue;
        waiter->released = true;
        waiter->changed.notify_one();
        signalled_ = manual_reset_;
        if (!signalled_) break;
    }
}

void Event::Reset() {
    const std::lock_guard lock(mutex_);
    signalled_ = false;
}

bool Event::Wait(uint32_t milliseconds) {
    std::unique_lock lock(mutex_);
    if (signalled_) {
        signalled_ = manual_reset_;
        return true;
    }
    Waiter self(waiters_);
    const auto is_released = [&self] { return self.released; };
    if (milliseconds == 0xFFFFFFFF)
        self.changed.wait(lock, is_released);
    else
        self.changed.wait_for(lock, std::chrono::milliseconds(milliseconds), is_released);
    return self.released;
}

}  // namespace Common
