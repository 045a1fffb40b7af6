#include "tasks/task_barrier.h"

#include <utility>

#include "core/common/exception.h"
#include "core/file/messages.h"

namespace VizOdiziv::Concurrency {

TaskBarrier::~TaskBarrier() {
    if (state_ != EXECUTED) TaskBarrier::Cancel();
}

bool TaskBarrier::AddDependency(TaskObserverChain& chain) {
    {
        const std::lock_guard lock(mutex_);
        Common::CheckExpression(state_ != EXECUTED, "State != EXECUTED");
        if (state_ == CANCELLED) return false;
        ++dependencies_count_;
    }
    chain.AddObserver(shared_from_this());
    return true;
}

bool TaskBarrier::SetTarget(std::shared_ptr<Task> task, uint32_t position) {
    auto hold = task ? std::make_unique<ActiveHold>(consumer_) : nullptr;
    return Aim({std::move(task), position, nullptr, std::move(hold)});
}

bool TaskBarrier::SetTarget(std::shared_ptr<TaskBarrier> next) {
    return Aim({nullptr, 0, std::move(next)});
}

bool TaskBarrier::Aim(Target target) {
    {
        const std::lock_guard lock(mutex_);
        Common::CheckExpression(state_ != SCHEDULED && state_ != EXECUTED,
                                "(State != SCHEDULED) && (State != EXECUTED)");
        if (state_ != CANCELLED) {
            std::swap(target_, target);  // the old one is released without the lock
            return true;
        }
    }
    if (target.task) target.task->Cancel();
    if (target.next) target.next->Cancel();
    return false;
}

bool TaskBarrier::Schedule() {
    {
        const std::lock_guard lock(mutex_);
        Common::CheckExpression(state_ != SCHEDULED && state_ != EXECUTED,
                                "(State != SCHEDULED) && (State != EXECUTED)");
        if (state_ == CANCELLED) return false;
        state_ = SCHEDULED;
    }
    OnDependencyEnded();
    return true;
}

// Of a dependency or, once the target is released, of the target.
void TaskBarrier::OnEnd(State end) {
    std::unique_lock lock(mutex_);
    const bool released = running_;
    if (released) state_ = end;
    lock.unlock();
    released ? CompleteExecution() : OnDependencyEnded();
}

void TaskBarrier::OnDependencyEnded() {
    Target target;
    {
        const std::lock_guard lock(mutex_);
        Common::CheckExpression(dependencies_count_ != 0, "DependenciesCount");
        if (--dependencies_count_ != 0 || state_ == CANCELLED) return;
        state_ = EXECUTED;
        running_ = true;
        std::swap(target, target_);
    }
    Release(std::move(target));
}

void TaskBarrier::Release(Target target) {
    if (target.task) {
        target.task->AddObserver(shared_from_this());
        bool pushed = false;
        CallOut([&] {
            const auto consumer = consumer_.lock();
            try {
                pushed = consumer && consumer->ForcePushTask(target.task, target.position);
            } catch (...) {
                consumer->Terminate(Common::ConvertAnyExceptionToError());
            }
            target.hold.reset();
        });
        if (!pushed) target.task->Cancel();
    } else if (target.next) {
        target.next->AddObserver(shared_from_this());
        Notify(target.next, [](TaskObserver& next) { static_cast<TaskBarrier&>(next).Schedule(); });
    } else {
        CompleteExecution();
    }
}

bool TaskBarrier::Cancel() {
    Target target;
    {
        const std::lock_guard lock(mutex_);
        const State before = std::exchange(state_, CANCELLED);
        // Whoever observed a barrier that has released its target waits for the target.
        if (before == CANCELLED || before == EXECUTED) return true;
        if (before == PENDING) --dependencies_count_;  // Schedule won't come
        std::swap(target, target_);
    }
    if (target.task) target.task->Cancel();
    if (target.next)
        Notify(target.next, [](TaskObserver& next) { static_cast<TaskBarrier&>(next).Cancel(); });
    CallOut([&] { target.hold.reset(); });  // may end the consumer
    target = {};
    return TaskObserverChain::Cancel();
}

std::shared_ptr<TaskBarrier> TaskSequence::RegisterTask(std::shared_ptr<Task> task,
                                                        uint32_t position) {
    const auto next = std::make_shared<TaskBarrier>(consumer_);
    CheckNotCancelled(last_->SetTarget(std::move(task), position));
    CheckNotCancelled(next->AddDependency(*last_));
    return std::exchange(last_, next);
}

void TaskSequence::PushTask(std::shared_ptr<Task> task) {
    CheckNotCancelled(RegisterTask(std::move(task))->Schedule());
}

void TaskSequence::CheckNotCancelled(bool passed, Common::Here here) const {
    if (passed) return;
    if (const auto consumer = consumer_.lock()) Common::ThrowIfError(consumer->GetError());
    throw Common::Error(Common::RaisedText(Messages::Canceled, here));
}

}  // namespace VizOdiziv::Concurrency
