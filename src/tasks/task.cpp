#include "tasks/task.h"

#include <utility>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "tasks/messages.h"

namespace VizOdiziv::Concurrency {

TaskObserverChain::~TaskObserverChain() {
    if (!observers_.empty()) TaskObserverChain::Cancel();
}

bool TaskObserverChain::AddObserver(std::shared_ptr<TaskObserver> observer) {
    if (!observer) return false;
    Observers added;
    added.push_back({std::move(observer)});
    std::unique_lock lock(mutex_);
    if (running_ || state_ == PENDING || state_ == SCHEDULED) {
        observers_.splice(observers_.end(), added);
        return true;
    }
    TellEnd(added, lock);
    return false;
}

bool TaskObserverChain::Cancel() {
    std::unique_lock lock(mutex_);
    state_ = CANCELLED;
    TellEnd(observers_, lock);
    return true;
}

void TaskObserverChain::CompleteExecution() {
    std::unique_lock lock(mutex_);
    running_ = false;
    if (state_ != CANCELLED) state_ = EXECUTED;
    TellEnd(observers_, lock);
}

void TaskObserverChain::TellEnd(Observers& told, std::unique_lock<TaskLock>& lock) {
    if (told.empty()) return;
    Event* const event = state_ == EXECUTED
                             ? [](TaskObserver& observer) { observer.OnTaskExecuted(); }
                             : [](TaskObserver& observer) { observer.OnTaskCancelled(); };
    Observers observers;
    observers.swap(told);
    lock.unlock();
    NotifyAll(std::move(observers), event);
}

void TaskObserverChain::Notify(std::shared_ptr<TaskObserver> observer, Event* event) {
    Observers observers;
    observers.push_back({std::move(observer)});
    NotifyAll(std::move(observers), event);
}

void TaskObserverChain::NotifyAll(Observers observers, Event* event) {
    for (Observation& observation : observers) observation.event = event;

    if (passed_on_) {
        passed_on_->splice(passed_on_->end(), observers);
        return;
    }
    while (!observers.empty()) {
        Observation told = std::move(observers.front());
        observers.pop_front();
        Observers next;
        if (told.observer->PassesOn()) passed_on_ = &next;
        Common::TraceExceptionOf([&] { told.event(*told.observer); });
        told.observer.reset();  // may cancel what waits for it
        passed_on_ = nullptr;
        observers.splice(observers.begin(), next);
    }
}

bool Task::Cancel() {
    {
        const std::lock_guard lock(mutex_);
        state_ = CANCELLED;
        if (running_) return false;
    }
    return TaskObserverChain::Cancel();
}

void Task::Execute() {
    {
        const std::lock_guard lock(mutex_);
        if (state_ == CANCELLED) return;
        state_ = SCHEDULED;
        running_ = true;
    }
    try {
        DoExecute();
    } catch (...) {
        OnError(Common::ConvertAnyExceptionToError(Common::Error(Messages::TaskFailed)));
    }
    CompleteExecution();
}

void Task::OnError(const Common::Error& error) { throw Common::Error(error); }

}  // namespace VizOdiziv::Concurrency
