#pragma once

#include <atomic>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <thread>
#include <utility>

#include "core/common/error.h"

// A task is work that a queue's workers run (task_queue.h). Observers wait for its end; barriers
// (task_barrier.h) make other tasks wait for it.
namespace VizOdiziv::Concurrency {

// Is told the end of a task, by one of the two calls, once. What it throws is traced.
class TaskObserver {
public:
    virtual void OnTaskExecuted() = 0;
    virtual void OnTaskCancelled() = 0;

    // True for barriers, of which thousands may wait for one another: what one tells while it is
    // told comes right after its return, not a stack frame deeper.
    virtual bool PassesOn() const { return false; }

    virtual ~TaskObserver() = default;
};

// A mutex of one byte, since there are many tasks; for a few instructions at a time.
class TaskLock {
public:
    void lock() {
        while (held_.test_and_set(std::memory_order_acquire)) std::this_thread::yield();
    }
    void unlock() { held_.clear(std::memory_order_release); }

private:
    std::atomic_flag held_;
};

// Something that ends once, and those who wait for it. Any thread may call it.
class TaskObserverChain {
public:
    TaskObserverChain() = default;
    TaskObserverChain(const TaskObserverChain&) = delete;
    TaskObserverChain& operator=(const TaskObserverChain&) = delete;

    // Observers that are left hear that it was cancelled.
    virtual ~TaskObserverChain();

    // Keeps the observer until it is told. False when it is told at once, since the end has come,
    // or when there is none.
    bool AddObserver(std::shared_ptr<TaskObserver> observer);

    // False when a run is in progress: observers then hear of the cancellation when it ends.
    virtual bool Cancel();

    // Ends a run: observers hear whether it was cancelled meanwhile.
    void CompleteExecution();

protected:
    enum State : uint32_t { PENDING, EXECUTED, CANCELLED, SCHEDULED };
    using Event = void(TaskObserver& observer);

    // Calls the event as if the observer were told an end.
    static void Notify(std::shared_ptr<TaskObserver> observer, Event* event);

    // For a barrier's calls that may run anybody's callbacks: what these tell isn't put off until
    // the barrier returns, since they may wait for it.
    template <class Call>
    static void CallOut(const Call& call) {
        const auto passed_on = std::exchange(passed_on_, nullptr);
        call();
        passed_on_ = passed_on;
    }

    TaskLock mutex_;
    bool running_ = false;  // the end is still to come, whatever the state
    State state_ = PENDING;

private:
    struct Observation {
        std::shared_ptr<TaskObserver> observer;
        Event* event = nullptr;
    };
    using Observers = std::list<Observation>;

    void TellEnd(Observers& told, std::unique_lock<TaskLock>& lock);
    static void NotifyAll(Observers observers, Event* event);

    // What the barrier that is being told tells itself; null below others.
    static inline thread_local Observers* passed_on_ = nullptr;

    Observers observers_;
};

// Runs once for each time that it is pushed into a queue, unless it is cancelled before.
class Task : public TaskObserverChain {
public:
    bool Cancel() override;

    // For the queue: runs the task unless it is cancelled. When OnError throws, the error leaves
    // this call and the run counts as unfinished until CompleteExecution.
    void Execute();

protected:
    virtual void DoExecute() = 0;

    // What DoExecute threw, as the reason of "Failed to execute a task.". An override that returns
    // makes the failure a normal end; the error thrown here ends the workflow.
    virtual void OnError(const Common::Error& error);
};

// Does nothing: a place to wait for.
class DummyTask final : public Task {
    void DoExecute() override {}
};

}  // namespace VizOdiziv::Concurrency
