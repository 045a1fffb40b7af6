#include "tasks/task_queue.h"

#include <algorithm>
#include <utility>

#include "core/common/exception.h"
#include "core/common/tracing.h"

namespace VizOdiziv::Concurrency {
namespace {

// Tasks are short when so many of them are taken in less than this time.
constexpr uint64_t kPaceTasks = 256;
constexpr std::chrono::microseconds kShortPace(200);
constexpr std::chrono::microseconds kLookInterval(100);

void CancelAll(boost::circular_buffer<std::shared_ptr<Task>>& tasks) {
    for (; !tasks.empty(); tasks.pop_front())
        Common::TraceExceptionOf([&] { tasks.front()->Cancel(); });
}

}  // namespace

TaskQueue::TaskQueue(uint64_t capacity) : capacity_(capacity) {}

TaskQueue::~TaskQueue() {
    if (busy_ + holds_ + idle_holds_ != 0)
        Common::TraceErrorAtLevel1(Common::MakeExpressionTestError("!ActiveTaskCount"));
    CancelAll(tasks_);
}

bool TaskQueue::PushTask(std::shared_ptr<Task> task, uint32_t position) {
    return Push(std::move(task), position, Room::Wait);
}

bool TaskQueue::ForcePushTask(std::shared_ptr<Task> task, uint32_t position) {
    return Push(std::move(task), position, Room::Ignore);
}

bool TaskQueue::TryPushTask(std::shared_ptr<Task> task, uint32_t position) {
    return Push(std::move(task), position, Room::Try);
}

bool TaskQueue::Push(std::shared_ptr<Task>&& task, uint32_t position, Room room) {
    Common::CheckExpression(task != nullptr, "task");
    const auto has_room = [&] { return room == Room::Ignore || tasks_.size() < capacity_; };
    std::shared_ptr<TaskQueue> self;  // the workflow may be destroyed while this waits
    Lock lock(mutex_);
    if (room == Room::Wait && !has_room()) {
        self = shared_from_this();
        ++waiting_posters_;
        room_came_.wait(lock, [&] { return has_room() || state_ != State::Open; });
        --waiting_posters_;
    }
    if (state_ != State::Open || !has_room()) return false;

    if (tasks_.full()) tasks_.set_capacity(std::max<size_t>(64, 2 * tasks_.size()));
    if (position == 0)
        tasks_.push_front(std::move(task));
    else
        tasks_.push_back(std::move(task));
    const bool calls_worker = CallsWorker();
    const uint64_t overload = reports_overload_ ? GetOverload() : 0;
    const auto server = overload != 0 ? server_.lock() : nullptr;
    lock.unlock();
    if (calls_worker) task_came_.notify_one();
    if (server) server->OnTaskQueueOverloaded(overload);
    return true;
}

bool TaskQueue::AddActiveHold(bool idle) {
    const Lock lock(mutex_);
    if (!idle && state_ != State::Open) return false;
    ++(idle ? idle_holds_ : holds_);
    return true;
}

bool TaskQueue::RemoveActiveHold(bool idle) {
    Lock lock(mutex_);
    --(idle ? idle_holds_ : holds_);
    return EndIfFinished(lock);
}

Registration<TaskWorkflowTerminationCallback> TaskQueue::RegisterTerminationCallback(
    const std::weak_ptr<TaskWorkflowTerminationCallback>& callback) {
    return termination_.Register(callback);
}

void TaskQueue::Terminate(const Common::Error& error) {
    Common::CheckExpression(bool(error), "error");
    boost::circular_buffer<std::shared_ptr<Task>> dropped;
    Lock lock(mutex_);
    if (state_ != State::Open) return;
    state_ = State::Terminated;
    error_ = error;
    dropped.swap(tasks_);
    ++busy_;
    task_came_.notify_all();
    room_came_.notify_all();
    while (!active_tasks_.empty()) {
        std::shared_ptr<Task> running = active_tasks_.front().task;
        active_tasks_.pop_front();
        lock.unlock();
        Common::TraceExceptionOf([&] { running->Cancel(); });
        running.reset();
        lock.lock();
    }
    lock.unlock();

    CancelAll(dropped);
    Common::TraceExceptionOf([&] { termination_.NotifyAll(error); });

    lock.lock();
    --busy_;
    EndIfFinished(lock);
}

Common::Error TaskQueue::GetError() {
    const Lock lock(mutex_);
    return error_;
}

void TaskQueue::WaitForCompletion() {
    const auto self = shared_from_this();  // as in Push
    Lock lock(mutex_);
    if (IsIdle()) return;
    changed_.wait(lock, [this, seen = idle_times_] { return idle_times_ != seen; });
}

void TaskQueue::RunTasks(std::optional<std::chrono::milliseconds> idle_limit) {
    ActiveTask active;
    Lock lock(mutex_);
    while (WaitForTask(lock, idle_limit)) {
        ++busy_;
        active_tasks_.push_back(active);
        do {
            // Freed without the lock, and before the worker counts as idle: who waits for
            // completion finds no trace of the tasks.
            auto ended = std::exchange(active.task, std::move(tasks_.front()));
            tasks_.pop_front();
            MeasurePace();
            const bool calls_worker = CallsWorker();
            const bool calls_poster = waiting_posters_ != 0 && tasks_.size() < capacity_;
            lock.unlock();
            if (calls_worker) task_came_.notify_one();
            if (calls_poster) room_came_.notify_one();
            ended.reset();
            Run(*active.task);
            lock.lock();
        } while (!tasks_.empty() && (busy_ == 1 || !short_tasks_));

        if (active.is_linked()) active_tasks_.erase(active_tasks_.iterator_to(active));
        lock.unlock();
        active.task.reset();
        lock.lock();
        --busy_;
        EndIfFinished(lock);
    }
}

void TaskQueue::Run(Task& task) {
    try {
        task.Execute();
    } catch (...) {
        Common::TraceExceptionOf([&] { Terminate(Common::ConvertAnyExceptionToError()); });
        Common::TraceExceptionOf([&] { task.Cancel(); });
        task.CompleteExecution();
    }
}

// False when the worker has to leave.
bool TaskQueue::WaitForTask(Lock& lock, const std::optional<std::chrono::milliseconds>& limit) {
    bool in_time = true;
    ++waiting_workers_;
    while (state_ == State::Open && in_time && (tasks_.empty() || IsCrowded())) {
        if (!tasks_.empty() && !worker_is_coming_) {
            worker_is_coming_ = true;
            task_came_.wait_for(lock, kLookInterval);
        } else if (limit) {
            in_time = task_came_.wait_for(lock, *limit) == std::cv_status::no_timeout;
        } else {
            task_came_.wait(lock);
        }
        worker_is_coming_ = false;
    }
    --waiting_workers_;
    return !tasks_.empty();
}

// With very short tasks workers only stand in each other's way at the lock: one of them runs more
// tasks than all together. The others then wait, and one of these looks again and again whether the
// tasks are still short.
bool TaskQueue::IsCrowded() {
    short_tasks_ = short_tasks_ && Clock::now() - pace_start_ < kShortPace;
    return short_tasks_ && busy_ != 0;
}

void TaskQueue::MeasurePace() {
    if (++taken_ % kPaceTasks != 0) return;
    const auto now = Clock::now();
    short_tasks_ = now - pace_start_ < kShortPace;
    pace_start_ = now;
}

// Whether the caller has to wake a worker, after every change that leaves tasks waiting. One on its
// way is enough: it takes a task and then asks here for the next worker. It is on its way, for
// waiting_workers_ counts only those that sleep or are about to look at the tasks again.
bool TaskQueue::CallsWorker() {
    if (tasks_.empty() || waiting_workers_ == 0 || worker_is_coming_) return false;
    return worker_is_coming_ = true;
}

uint64_t TaskQueue::GetOverload() const {
    return tasks_.size() - std::min<uint64_t>(tasks_.size(), waiting_workers_);
}

uint64_t TaskQueue::ReportOverload(bool wanted) {
    const Lock lock(mutex_);
    reports_overload_ = wanted;
    return GetOverload();
}

void TaskQueue::Restart(std::weak_ptr<TaskQueueServer> server) {
    Lock lock(mutex_);
    changed_.wait(lock, [this] { return state_ == State::Open || state_ == State::Ended; });
    Common::CheckExpression(
        state_ == State::Ended || tasks_.empty(),
        "((State & SV_SHUTDOWN) != 0) || ((State == SV_RUNNING) && Data.empty())");
    termination_.Rearm();
    state_ = State::Open;
    error_ = {};
    server_.swap(server);
    reports_overload_ = false;
}

void TaskQueue::WaitForEnd() {
    Lock lock(mutex_);
    EndIfFinished(lock);
    changed_.wait(lock, [this] { return state_ == State::Ended; });
}

bool TaskQueue::IsTerminated() {
    const Lock lock(mutex_);
    return state_ != State::Open;
}

bool TaskQueue::IsIdle() const {
    if (state_ != State::Open) return state_ == State::Ended;
    return tasks_.empty() && busy_ == 0 && holds_ == 0 && waiting_posters_ == 0;
}

// To be called when something has come to its end. False once the queue has ended.
bool TaskQueue::EndIfFinished(Lock& lock) {
    const bool finished =
        state_ == State::Open ? IsIdle() : state_ == State::Terminated && busy_ == 0;
    if (!finished) return state_ == State::Open;
    if (state_ == State::Terminated || idle_holds_ == 0) {
        state_ = State::Ending;
        task_came_.notify_all();
        auto server = server_.lock();
        lock.unlock();
        if (server) server->OnTaskQueueShutDown();
        server.reset();
        lock.lock();
        state_ = State::Ended;
    }
    ++idle_times_;
    changed_.notify_all();
    return state_ == State::Open;
}

}  // namespace VizOdiziv::Concurrency
