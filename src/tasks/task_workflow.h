#pragma once

#include <cstdint>
#include <memory>

#include "tasks/callbacks.h"
#include "tasks/task_barrier.h"
#include "tasks/task_consumer.h"

namespace VizOdiziv::Concurrency {

// Is told when a run has ended and its last worker has left.
class TaskWorkflowStoppedCallback {
public:
    virtual void OnTaskWorkflowStopped() = 0;
    virtual ~TaskWorkflowStoppedCallback() = default;
};

class TaskWorkflowControlBase {
public:
    virtual void Start() = 0;  // nothing while it runs; begins anew after its end

    // Comes back when every task has run, or been cancelled, and the workers have left.
    virtual void Stop() = 0;

    virtual bool IsRunning() = 0;

    // Where the last run has stopped already the callback is told at once.
    virtual Registration<TaskWorkflowStoppedCallback> RegisterStoppedCallback(
        const std::weak_ptr<TaskWorkflowStoppedCallback>& callback) = 0;

    virtual ~TaskWorkflowControlBase() = default;
};

class TaskWorkflowControl : public TaskWorkflowControlBase, public virtual TaskWorkflowTermination {
public:
    virtual void Finish() = 0;  // stops as soon as the work is done, without waiting for it

    // Comes back once no task waits, runs or is promised by a barrier.
    virtual void WaitForCompletion() = 0;
};

// Runs tasks. Any thread may call it; but its own tasks and callbacks must not wait for it (Start,
// Stop, WaitForCompletion, PushTask where the queue may be full), nor destroy it.
class TaskWorkflow : public TaskConsumer, public TaskWorkflowControl {
public:
    virtual std::shared_ptr<TaskBarrier> CreateBarrier() = 0;
    virtual std::unique_ptr<TaskSequence> CreateSequence(uint32_t position) = 0;
};

}  // namespace VizOdiziv::Concurrency
