#include "tasks/simple_task_workflow.h"

#include <limits>
#include <utility>

namespace VizOdiziv::Concurrency {

SimpleTaskWorkflow::SimpleTaskWorkflow(const SimpleTaskWorkflowSettings& settings)
    : queue_(std::make_shared<TaskQueue>(
          settings.QueueCapacity.value_or(std::numeric_limits<uint64_t>::max()))),
      pool_(queue_, settings) {}

SimpleTaskWorkflow::~SimpleTaskWorkflow() { Finish(); }

bool SimpleTaskWorkflow::PushTask(std::shared_ptr<Task> task, uint32_t position) {
    return queue_->PushTask(std::move(task), position);
}

bool SimpleTaskWorkflow::ForcePushTask(std::shared_ptr<Task> task, uint32_t position) {
    return queue_->ForcePushTask(std::move(task), position);
}

bool SimpleTaskWorkflow::TryPushTask(std::shared_ptr<Task> task, uint32_t position) {
    return queue_->TryPushTask(std::move(task), position);
}

std::shared_ptr<TaskBarrier> SimpleTaskWorkflow::CreateBarrier() {
    return std::make_shared<TaskBarrier>(queue_);
}

std::unique_ptr<TaskSequence> SimpleTaskWorkflow::CreateSequence(uint32_t position) {
    return std::make_unique<TaskSequence>(queue_, position);
}

void SimpleTaskWorkflow::Start() {
    if (IsRunning()) return;
    const std::lock_guard lock(control_);
    if (IsRunning()) return;
    pool_.Stop();
    const ActiveHold starting(queue_, true);  // ends the run after all if Finish comes meanwhile
    SetStartHold(std::make_unique<ActiveHold>(queue_, true));
    pool_.Start();
    started_ = true;
}

void SimpleTaskWorkflow::Stop() {
    const std::lock_guard lock(control_);
    started_ = false;
    Finish();
    pool_.Stop();
}

void SimpleTaskWorkflow::SetStartHold(std::unique_ptr<ActiveHold> hold) {
    const std::lock_guard lock(hold_mutex_);
    start_hold_.swap(hold);
}

}  // namespace VizOdiziv::Concurrency
