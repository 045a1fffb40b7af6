#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

namespace Common {

// Lets threads wait until it is set. With manual reset it releases all that wait, and all later
// ones until Reset; otherwise one, the first that came, and a Set without waiters is kept for the
// next.
class Event {
public:
    Event(bool manual_reset, bool signalled) : manual_reset_(manual_reset), signalled_(signalled) {}
    ~Event();  // while threads wait: a safe assertion

    void Set();
    void Reset();

    // False when the time has passed first; 0xFFFFFFFF is no limit.
    bool Wait(uint32_t milliseconds = 0xFFFFFFFF);

private:
    struct Waiter;

    std::mutex mutex_;
    std::vector<Waiter*> waiters_;  // in the order they came
    const bool manual_reset_;
    bool signalled_;
};

}  // namespace Common
