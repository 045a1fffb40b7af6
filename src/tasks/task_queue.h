#pragma once

#include <boost/circular_buffer.hpp>
#include <boost/intrusive/list.hpp>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <optional>

#include "tasks/task_consumer.h"

namespace VizOdiziv::Concurrency {

// Finds the workers of a queue. Called without a lock.
class TaskQueueServer {
public:
    // So many tasks wait that no worker is about to take.
    virtual void OnTaskQueueOverloaded(uint64_t count) = 0;

    // The queue has ended; told once for each run.
    virtual void OnTaskQueueShutDown() = 0;

protected:
    ~TaskQueueServer() = default;
};

// The tasks that wait, and the counts that decide everything else: of tasks that run and of holds.
// When nothing waits, runs or is promised the queue is idle; without an idle hold it then ends.
//
//            last task or hold                  server told
//     Open ---------------------------> Ending -------------> Ended
//      |                                  ^                     |
//      '- Terminate -> Terminated --------'                     '- Restart -> Open
//                           last task, everybody told
class TaskQueue final : public TaskConsumer, public std::enable_shared_from_this<TaskQueue> {
public:
    explicit TaskQueue(uint64_t capacity);

    // Cancels the tasks that still wait.
    ~TaskQueue() override;

    bool PushTask(std::shared_ptr<Task> task, uint32_t position) override;
    bool ForcePushTask(std::shared_ptr<Task> task, uint32_t position) override;
    bool TryPushTask(std::shared_ptr<Task> task, uint32_t position) override;
    bool AddActiveHold(bool idle) override;
    bool RemoveActiveHold(bool idle) override;

    Registration<TaskWorkflowTerminationCallback> RegisterTerminationCallback(
        const std::weak_ptr<TaskWorkflowTerminationCallback>& callback) override;
    void Terminate(const Common::Error& error) override;
    Common::Error GetError() override;

    // Comes back once the queue has been idle.
    void WaitForCompletion();

    // ---- For the workers and those who find them ----

    // Runs tasks on the calling thread until the queue ends, or none has come for the time given.
    // An error that leaves a task terminates the queue.
    void RunTasks(std::optional<std::chrono::milliseconds> idle_limit = {});

    // Opens a queue that has ended; where it was terminated, waits for its last tasks first. One
    // that is open already must be empty.
    void Restart(std::weak_ptr<TaskQueueServer> server);

    // Whether the server hears of overload, which it does not at first. Gives the present one.
    uint64_t ReportOverload(bool wanted);

    void WaitForEnd();
    bool IsTerminated();  // takes and hands out no tasks

private:
    enum class State { Open, Terminated, Ending, Ended };
    enum class Room { Wait, Try, Ignore };
    using Clock = std::chrono::steady_clock;
    using Lock = std::unique_lock<std::mutex>;

    // What a worker is at, for Terminate to cancel it.
    struct ActiveTask : boost::intrusive::list_base_hook<> {
        std::shared_ptr<Task> task;
    };

    bool Push(std::shared_ptr<Task>&& task, uint32_t position, Room room);
    bool WaitForTask(Lock& lock, const std::optional<std::chrono::milliseconds>& limit);
    void Run(Task& task);
    bool IsCrowded();
    void MeasurePace();
    bool CallsWorker();
    uint64_t GetOverload() const;
    bool IsIdle() const;
    bool EndIfFinished(Lock& lock);

    const uint64_t capacity_;

    std::mutex mutex_;  // guards all below
    boost::circular_buffer<std::shared_ptr<Task>> tasks_;
    boost::intrusive::list<ActiveTask> active_tasks_;
    State state_ = State::Open;
    Common::Error error_;

    // No count is ever reset: what is counted up in one run is counted down, be it in the next.
    uint64_t busy_ = 0;  // workers that run tasks, and a Terminate that has somebody left to tell
    uint64_t holds_ = 0;
    uint64_t idle_holds_ = 0;
    uint64_t waiting_posters_ = 0;
    uint64_t waiting_workers_ = 0;
    bool worker_is_coming_ = false;
    uint64_t idle_times_ = 0;

    uint64_t taken_ = 0;
    Clock::time_point pace_start_;  // when the last so many tasks began to be taken
    bool short_tasks_ = false;

    std::condition_variable task_came_;
    std::condition_variable room_came_;
    std::condition_variable changed_;  // idle_times_ or state_

    std::weak_ptr<TaskQueueServer> server_;
    bool reports_overload_ = false;
    OnceSignallingCallbackHolder<TaskWorkflowTerminationCallback,
                                 &TaskWorkflowTerminationCallback::OnTaskWorkflowTerminated>
        termination_;
};

}  // namespace VizOdiziv::Concurrency
