#pragma once

#include "tasks/task_consumer.h"

namespace VizOdiziv::Concurrency {

// Lets a task, or another barrier, wait for others: the target is released once Schedule has been
// called and every dependency has run or been cancelled. Whoever observes the barrier then waits
// for the target. Any thread may call it.
//
// A barrier that is cancelled, or forgotten before it is scheduled, cancels its target.
class TaskBarrier final : public TaskObserverChain,
                          public TaskObserver,
                          public std::enable_shared_from_this<TaskBarrier> {
public:
    // The consumer will get the target, and doesn't end before.
    explicit TaskBarrier(std::weak_ptr<TaskConsumer> consumer) : consumer_(std::move(consumer)) {}
    ~TaskBarrier() override;

    // Each false when the barrier is cancelled; then so is the target given. After Schedule there
    // is no other target.
    bool AddDependency(TaskObserverChain& chain);
    bool SetTarget(std::shared_ptr<Task> task, uint32_t position);
    bool SetTarget(std::shared_ptr<TaskBarrier> next);
    bool Schedule();
    bool ScheduleTarget(std::shared_ptr<Task> task, uint32_t position) {
        return SetTarget(std::move(task), position) && Schedule();
    }
    bool ScheduleTarget(std::shared_ptr<TaskBarrier> next) {
        return SetTarget(std::move(next)) && Schedule();
    }

    bool Cancel() override;

private:
    // What waits behind the barrier: a task, another barrier or nothing.
    struct Target {
        std::shared_ptr<Task> task;
        uint32_t position = 0;
        std::shared_ptr<TaskBarrier> next;
        std::unique_ptr<ActiveHold> hold = nullptr;  // while a task waits
    };

    void OnTaskExecuted() override { OnEnd(EXECUTED); }
    void OnTaskCancelled() override { OnEnd(CANCELLED); }
    bool PassesOn() const override { return true; }

    void OnEnd(State end);
    void OnDependencyEnded();

    bool Aim(Target target);
    void Release(Target target);

    const std::weak_ptr<TaskConsumer> consumer_;
    Target target_;
    uint32_t dependencies_count_ = 1;  // one of them is Schedule
};

// Runs tasks one after another, each when the one before has run or been cancelled. One thread at a
// time.
class TaskSequence {
public:
    TaskSequence(const std::shared_ptr<TaskConsumer>& consumer, uint32_t position)
        : consumer_(consumer),
          position_(position),
          last_(std::make_shared<TaskBarrier>(consumer_)) {}

    // Appends a task that waits, beside those before it, for the barrier given back, which the
    // caller schedules. Throws the consumer's error, or "Canceled.", when that isn't possible.
    std::shared_ptr<TaskBarrier> RegisterTask(std::shared_ptr<Task> task) {
        return RegisterTask(std::move(task), position_);
    }
    std::shared_ptr<TaskBarrier> RegisterTask(std::shared_ptr<Task> task, uint32_t position);

    void PushTask(std::shared_ptr<Task> task);

private:
    void CheckNotCancelled(bool passed, Common::Here here = {}) const;

    const std::weak_ptr<TaskConsumer> consumer_;
    const uint32_t position_;
    std::shared_ptr<TaskBarrier> last_;  // for the next task
};

}  // namespace VizOdiziv::Concurrency
