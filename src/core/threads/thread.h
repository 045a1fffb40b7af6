#pragma once

#include <pthread.h>

#include <cstdint>
#include <memory>
#include <thread>

namespace Common {

using ThreadRoutine = uint32_t(void* argument);

// Levels within the bounds of a thread's scheduling policy. The default policy has only one.
enum ThreadPriority : uint32_t {
    LowestPriority,
    BelowNormalPriority,
    NormalPriority,
    HighestPriority
};

// A running routine, for whoever started it.
class ThreadAccessor {
public:
    virtual ~ThreadAccessor() = default;

    // Waits until the routine has returned. Not for the routine's own thread.
    virtual void Wait() = 0;

    // The same for a limited time; 0xFFFFFFFF is no limit. True when the routine has returned.
    virtual bool Wait(uint32_t milliseconds) = 0;

    virtual void Terminate() = 0;
    virtual pthread_t GetHandle() = 0;  // 0: there is no thread
    virtual void SetPriority(uint32_t level) = 0;
    virtual uint32_t GetPriority() = 0;
    virtual uint32_t GetResult() = 0;  // 0xFFFFFFFF until the routine has returned
};

// A thread of its own for one routine, with all signals blocked. It must be waited for before it is
// destroyed; otherwise a safe assertion tells so and the routine runs on by itself. An exception of
// the routine ends the process.
class Thread final : public ThreadAccessor {
public:
    // Starts at once. When no thread can be had, a safe assertion tells so and GetHandle gives 0.
    Thread(ThreadRoutine* routine, void* argument);
    Thread(const Thread&) = delete;
    Thread& operator=(const Thread&) = delete;
    ~Thread() override;

    void Wait() override;
    bool Wait(uint32_t milliseconds) override;

    // Ends the routine wherever it is. In the middle of an allocation its lock stays held, and C++
    // code that can't be unwound there aborts the process: the last resort before the process ends.
    // Called by the routine itself it does not return.
    void Terminate() override;

    pthread_t GetHandle() override { return thread_.native_handle(); }
    void SetPriority(uint32_t level) override;  // an unknown level changes nothing
    uint32_t GetPriority() override;
    uint32_t GetResult() override;

private:
    struct State;
    struct Finisher;

    bool IsCurrent() const { return thread_.get_id() == std::this_thread::get_id(); }

    const std::shared_ptr<State> state_;  // shared with the thread, which may outlive this object
    std::thread thread_;
};

// Sleeps for the whole time, whatever signals arrive; 0 gives the processor up once.
void Sleep(uint32_t milliseconds);

}  // namespace Common
