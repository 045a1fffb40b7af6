#pragma once

#include "tasks/task_workers_pool.h"

namespace VizOdiziv::Concurrency {

struct SimpleTaskWorkflowSettings : TaskWorkersPoolSettings {
    std::optional<uint64_t> QueueCapacity;  // else there is no limit
};

// One queue and its workers. The first error that leaves a task terminates the workflow until it is
// started again. The first Start refuses a queue that holds tasks already.
class SimpleTaskWorkflow final : public TaskWorkflow {
public:
    explicit SimpleTaskWorkflow(const SimpleTaskWorkflowSettings& settings = {});

    // Drops the tasks that wait, and terminates with "… forced to stop." if there are any.
    ~SimpleTaskWorkflow() override;

    bool PushTask(std::shared_ptr<Task> task, uint32_t position) override;
    bool ForcePushTask(std::shared_ptr<Task> task, uint32_t position) override;
    bool TryPushTask(std::shared_ptr<Task> task, uint32_t position) override;
    bool AddActiveHold(bool idle) override { return queue_->AddActiveHold(idle); }
    bool RemoveActiveHold(bool idle) override { return queue_->RemoveActiveHold(idle); }

    std::shared_ptr<TaskBarrier> CreateBarrier() override;
    std::unique_ptr<TaskSequence> CreateSequence(uint32_t position) override;

    void Start() override;
    void Stop() override;
    bool IsRunning() override { return started_ && !queue_->IsTerminated(); }
    Registration<TaskWorkflowStoppedCallback> RegisterStoppedCallback(
        const std::weak_ptr<TaskWorkflowStoppedCallback>& callback) override {
        return pool_.RegisterStoppedCallback(callback);
    }

    Registration<TaskWorkflowTerminationCallback> RegisterTerminationCallback(
        const std::weak_ptr<TaskWorkflowTerminationCallback>& callback) override {
        return queue_->RegisterTerminationCallback(callback);
    }
    void Terminate(const Common::Error& error) override { queue_->Terminate(error); }
    Common::Error GetError() override { return queue_->GetError(); }

    void Finish() override { SetStartHold(nullptr); }
    void WaitForCompletion() override { queue_->WaitForCompletion(); }

private:
    void SetStartHold(std::unique_ptr<ActiveHold> hold);

    const std::shared_ptr<TaskQueue> queue_;

    std::mutex control_;  // one Start or Stop at a time
    std::atomic<bool> started_ = false;

    std::mutex hold_mutex_;
    std::unique_ptr<ActiveHold> start_hold_;  // keeps a started queue open while it has no tasks

    TaskWorkersPool pool_;  // the last member, since its tasks may use the others to their end
};

}  // namespace VizOdiziv::Concurrency
