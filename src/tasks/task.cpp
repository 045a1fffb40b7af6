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
    return Add(std::move(added));
}

void TaskObserverChain::TakeObservers(TaskObserverChain& other) {
    Observers taken;
    {
        const std::lock_guard lock(other.mutex_);
        taken.swap(other.observers_);
    }
    Add(std::move(taken));
}

bool TaskObserverChain::Add(Observers observers) {
    std::unique_lock lock(mutex_);
    if (running_ || state_ == PENDING || state_ == SCHEDULED) {
        observers_.splice(observers_.end(), observers);
        return true;
    }
    TellEnd(observers, lock);  // not those of the list: a barrier may be handing them over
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

    // The list of the outermost call of this thread, which tells all that comes up meanwhile.
    static thread_local Observers* in_turn = nullptr;
    if (in_turn) {
        in_turn->splice(in_turn->end(), observers);
        return;
    }
    in_turn = &observers;
    while (!observers.empty()) {
        Observers next;
        next.splice(next.end(), observers, observers.begin());
        Common::TraceExceptionOf([&] { next.front().event(*next.front().observer); });
    }
    in_turn = nullptr;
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
