#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <set>

namespace Common {

// Lets many threads read or one write. Holds nest: the writer may lock again and read as well, and
// a thread that is the only reader may become the writer. Readers are admitted whenever no other
// thread writes, so writers wait until nobody reads. Two readers that both want to write wait for
// each other for ever.
class RWMutex {
public:
    RWMutex() = default;
    ~RWMutex();  // while a thread writes or waits: a safe assertion

    // To unlock what the calling thread has not locked is a safe assertion.
    void LockShared();
    void UnlockShared();
    void LockExclusive();
    void UnlockExclusive();

private:
    template <class Condition>
    void WaitUntil(std::unique_lock<std::mutex>& lock, Condition condition);

    std::mutex mutex_;
    std::condition_variable unlocked_;
    std::multiset<uint64_t> readers_;  // the thread of each hold
    uint64_t writer_ = 0;              // 0: nobody writes
    int writer_holds_ = 0;
    int waiting_ = 0;
};

}  // namespace Common
