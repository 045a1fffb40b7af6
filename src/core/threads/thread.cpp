#include "core/threads/thread.h"

#include <time.h>

#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "core/common/safe_assert.h"
#include "core/threads/blocked_signals.h"

namespace Common {
namespace {

// A thread's priority, and the range that its policy allows.
struct Scheduling {
    int policy;
    sched_param parameters;
    int lowest;
    int middle;
    int highest;
};

std::optional<Scheduling> GetScheduling(pthread_t thread) {
    Scheduling result;
    if (pthread_getschedparam(thread, &result.policy, &result.parameters) != 0) {
        SAFE_ASSERT(!"pthread_getschedparam failed");
        return {};
    }
    result.lowest = sched_get_priority_min(result.policy);
    result.highest = sched_get_priority_max(result.policy);
    result.middle = (result.lowest + result.highest) / 2;
    return result;
}

}  // namespace

struct Thread::State {
    std::mutex mutex;
    std::condition_variable changed;
    bool finished = false;
    uint32_t result = 0xFFFFFFFF;
};

// Tells the end of the routine. Terminate unwinds the stack, so it does then too.
struct Thread::Finisher {
    ~Finisher() {
        const std::lock_guard lock(state.mutex);
        state.result = result;
        state.finished = true;
        state.changed.notify_all();
    }

    State& state;
    uint32_t result = 0xFFFFFFFF;
};

Thread::Thread(ThreadRoutine* routine, void* argument) : state_(std::make_shared<State>()) {
    const auto run = [state = state_, routine, argument] {
        Finisher finisher{*state};
        pthread_setcanceltype(PTHREAD_CANCEL_ASYNCHRONOUS, nullptr);
        finisher.result = routine(argument);
        pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, nullptr);
    };

    const BlockedSignals no_signals;
    try {
        thread_ = std::thread(run);
    } catch (const std::exception&) {
        SAFE_ASSERT(!"pthread_create failed");
        state_->finished = true;
    }
}

Thread::~Thread() {
    if (!thread_.joinable()) return;
    SAFE_ASSERT(!"Wait() not called for destroying thread.");
    thread_.detach();
}

void Thread::Wait() {
    SAFE_ASSERT(!IsCurrent());
    if (thread_.joinable() && !IsCurrent()) thread_.join();
}

bool Thread::Wait(uint32_t milliseconds) {
    if (milliseconds != 0xFFFFFFFF) {
        std::unique_lock lock(state_->mutex);
        if (!state_->changed.wait_for(lock, std::chrono::milliseconds(milliseconds),
                                      [this] { return state_->finished; })) {
            return false;
        }
    }
    Wait();
    return true;
}

void Thread::Terminate() {
    if (IsCurrent()) pthread_exit(nullptr);
    {
        const std::lock_guard lock(state_->mutex);
        if (state_->finished) return;
    }
    // A thread that finishes here stays valid until it is joined.
    pthread_cancel(thread_.native_handle());
    thread_.join();
}

void Thread::SetPriority(uint32_t level) {
    SAFE_ASSERT(GetHandle() != 0);
    const std::lock_guard lock(state_->mutex);  // keeps the thread from ending meanwhile
    if (state_->finished) return;
    auto scheduling = GetScheduling(GetHandle());
    if (!scheduling) return;

    int& priority = scheduling->parameters.sched_priority;
    switch (level) {
        case LowestPriority:
            priority = scheduling->lowest;
            break;
        case BelowNormalPriority:
            priority = scheduling->middle - 1;
            break;
        case NormalPriority:
            priority = scheduling->middle;
            break;
        case HighestPriority:
            priority = scheduling->highest;
            break;
    }
    // A refusal does no harm: the policy has one priority only, or the process lacks the right.
    pthread_setschedparam(GetHandle(), scheduling->policy, &scheduling->parameters);
}

uint32_t Thread::GetPriority() {
    SAFE_ASSERT(GetHandle() != 0);
    const std::lock_guard lock(state_->mutex);
    if (state_->finished) return NormalPriority;
    const auto scheduling = GetScheduling(GetHandle());
    if (!scheduling) return NormalPriority;

    const int priority = scheduling->parameters.sched_priority;
    if (priority <= scheduling->lowest) return LowestPriority;
    if (priority < scheduling->middle) return BelowNormalPriority;
    if (priority >= scheduling->highest) return HighestPriority;
    return NormalPriority;
}

uint32_t Thread::GetResult() {
    const std::lock_guard lock(state_->mutex);
    return state_->result;
}

void Sleep(uint32_t milliseconds) {
    timespec left = {milliseconds / 1000, milliseconds % 1000 * 1'000'000L};
    while (nanosleep(&left, &left) != 0 && errno == EINTR) {
    }
}

}  // namespace Common
