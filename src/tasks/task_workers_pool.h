#pragma once

#include <optional>

#include "core/threads/thread_environment.h"
#include "tasks/task_queue.h"
#include "tasks/task_workflow.h"

namespace VizOdiziv::Concurrency {

struct TaskWorkersPoolSettings {
    // Makes the environment in which the workers run, once; else each has that of its creator.
    std::shared_ptr<Async::ThreadEnvironmentAccessor> EnvironmentAccessor;

    std::optional<uint64_t> WorkersCount;  // at most; else one for each processor, at least 2

    // Workers come when tasks wait for them and leave after ten seconds without one. Else all come
    // at the start and stay.
    bool DynamicWorkers = true;
};

class LaborContractor;

// The threads that run a queue's tasks: how many there are, when they come and when they leave.
// What they do with a task, and with its error, stands in task_queue.cpp.
//
// Start, Stop and the destructor are called one at a time; the destructor terminates the queue.
class TaskWorkersPool final : public TaskWorkflowControlBase {
public:
    TaskWorkersPool(std::shared_ptr<TaskQueue> queue, const TaskWorkersPoolSettings& settings);
    ~TaskWorkersPool() override;

    // The queue must be empty or have ended.
    void Start() override;
    void Stop() override;
    bool IsRunning() override { return started_; }
    Registration<TaskWorkflowStoppedCallback> RegisterStoppedCallback(
        const std::weak_ptr<TaskWorkflowStoppedCallback>& callback) override;

private:
    const std::shared_ptr<TaskQueue> queue_;
    const std::shared_ptr<LaborContractor> contractor_;
    std::atomic<bool> started_ = false;
};

}  // namespace VizOdiziv::Concurrency
