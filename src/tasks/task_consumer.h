#pragma once

#include <cstdint>
#include <memory>

#include "core/common/error.h"
#include "tasks/callbacks.h"
#include "tasks/task.h"

namespace VizOdiziv::Concurrency {

// Is told the error that ended a workflow, on the thread that ended it.
class TaskWorkflowTerminationCallback {
public:
    virtual void OnTaskWorkflowTerminated(const Common::Error& error) = 0;
    virtual ~TaskWorkflowTerminationCallback() = default;
};

class TaskWorkflowTermination {
public:
    // Where the workflow has been terminated already the callback is told at once.
    virtual Registration<TaskWorkflowTerminationCallback> RegisterTerminationCallback(
        const std::weak_ptr<TaskWorkflowTerminationCallback>& callback) = 0;

    // Cancels all tasks and refuses new ones. Only the first error counts; there must be one.
    virtual void Terminate(const Common::Error& error) = 0;

    virtual Common::Error GetError() = 0;
    virtual ~TaskWorkflowTermination() = default;
};

// Takes tasks to be run: at position 0 before all others that wait, else after them. False: it has
// ended and takes none.
class TaskConsumerBase {
public:
    virtual bool PushTask(std::shared_ptr<Task> task, uint32_t position) = 0;  // waits for room
    virtual bool ForcePushTask(std::shared_ptr<Task> task, uint32_t position) = 0;  // needs none
    virtual bool TryPushTask(std::shared_ptr<Task> task, uint32_t position) = 0;  // false: no room

    // A hold promises more tasks, so the consumer doesn't end by itself. An idle one only keeps it
    // alive: who waits for the work's completion doesn't wait for it, and it may be taken before
    // the consumer is started again. True: it needs its own RemoveActiveHold. See ActiveHold.
    virtual bool AddActiveHold(bool idle) = 0;
    virtual bool RemoveActiveHold(bool idle) = 0;  // false: the consumer has ended

protected:
    ~TaskConsumerBase() = default;
};

class TaskConsumer : public TaskConsumerBase, public virtual TaskWorkflowTermination {};

// A hold for the life of this object; none where the consumer has ended or is gone.
class ActiveHold {
public:
    explicit ActiveHold(const std::weak_ptr<TaskConsumer>& consumer, bool idle = false)
        : idle_(idle) {
        const auto alive = consumer.lock();
        if (alive && alive->AddActiveHold(idle)) consumer_ = consumer;
    }
    ActiveHold(const ActiveHold&) = delete;
    ActiveHold& operator=(const ActiveHold&) = delete;
    ~ActiveHold() {
        if (const auto consumer = consumer_.lock()) consumer->RemoveActiveHold(idle_);
    }

private:
    std::weak_ptr<TaskConsumer> consumer_;
    const bool idle_;
};

}  // namespace VizOdiziv::Concurrency
