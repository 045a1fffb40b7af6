#include "tasks/task_workers_pool.h"

#include <algorithm>
#include <vector>

#include "core/common/exception.h"
#include "core/threads/system_info.h"
#include "tasks/messages.h"
#include "tasks/thread_with_environment.h"

namespace VizOdiziv::Concurrency {

// Hires the workers. Everyone who may find himself on one of its calls shares it: the pool, each
// worker, and whoever pushes a task.
class LaborContractor final : public TaskQueueServer,
                              public std::enable_shared_from_this<LaborContractor> {
public:
    LaborContractor(std::shared_ptr<TaskQueue> queue, const TaskWorkersPoolSettings& settings)
        : queue_(std::move(queue)),
          environment_(settings.EnvironmentAccessor ? settings.EnvironmentAccessor->Capture()
                                                    : nullptr),
          most_workers_(settings.WorkersCount.value_or(std::max(2, Common::GetProcessorCount()))),
          dynamic_(settings.DynamicWorkers) {
        Common::CheckExpression(most_workers_ != 0,
                                "settings.WorkersCount.IsNull() || settings.WorkersCount.Get()");
    }

    void Start() {
        stopped_.Rearm();
        {
            const std::lock_guard lock(mutex_);
            hires_ = true;
        }
        queue_->Restart(weak_from_this());
        HireWorkers();
    }

    // After the end of the queue.
    void WaitForWorkers() {
        std::vector<std::shared_ptr<Common::ThreadAccessor>> threads;
        {
            const std::lock_guard lock(mutex_);
            threads.swap(threads_);
        }
        for (const auto& thread : threads) thread->Wait();
    }

    void OnTaskQueueOverloaded(uint64_t) override { HireWorkers(); }

    void OnTaskQueueShutDown() override {
        bool stopped;
        {
            const std::lock_guard lock(mutex_);
            hires_ = false;
            stopped = workers_ == 0;
        }
        if (stopped) stopped_.NotifyAll();
    }

    Registration<TaskWorkflowStoppedCallback> RegisterStoppedCallback(
        const std::weak_ptr<TaskWorkflowStoppedCallback>& callback) {
        return stopped_.Register(callback);
    }

private:
    void HireWorkers() {
        try {
            const std::lock_guard lock(mutex_);
            if (!hires_) return;
            if (threads_.size() > 2 * workers_)  // seldom, for it takes time
                std::erase_if(threads_, [](const auto& thread) { return thread->Wait(0); });
            const uint64_t needed = dynamic_ ? queue_->ReportOverload(true) : most_workers_;
            while (coming_workers_ < needed && workers_ < most_workers_) HireWorker();
            if (workers_ == most_workers_) queue_->ReportOverload(false);
        } catch (...) {
            queue_->Terminate(Common::ConvertAnyExceptionToError());
        }
    }

    void HireWorker() {
        threads_.reserve(threads_.size() + 1);
        threads_.push_back(Async::CreateThreadWithEnvironment(
            [self = shared_from_this()] { self->Work(); }, Common::NormalPriority, environment_));
        ++workers_;
        ++coming_workers_;
    }

    void Work() {
        constexpr std::chrono::seconds kIdleLimit(10);
        {
            const std::lock_guard lock(mutex_);
            --coming_workers_;
        }
        queue_->RunTasks(dynamic_ ? std::optional<std::chrono::milliseconds>(kIdleLimit)
                                  : std::nullopt);
        bool stopped;
        {
            const std::lock_guard lock(mutex_);
            --workers_;
            stopped = !hires_ && workers_ == 0;
        }
        // A task may have come since, and nobody was told of it while all places were taken.
        if (dynamic_) HireWorkers();
        if (stopped) stopped_.NotifyAll();
    }

    const std::shared_ptr<TaskQueue> queue_;
    const std::shared_ptr<Async::ThreadEnvironment> environment_;
    const uint64_t most_workers_;
    const bool dynamic_;

    std::mutex mutex_;  // guards all below; taken before the queue's
    bool hires_ = false;
    uint64_t workers_ = 0;
    uint64_t coming_workers_ = 0;  // those of them that look for no task yet
    std::vector<std::shared_ptr<Common::ThreadAccessor>> threads_;  // some may have ended

    OnceSignallingCallbackHolder<TaskWorkflowStoppedCallback,
                                 &TaskWorkflowStoppedCallback::OnTaskWorkflowStopped>
        stopped_;
};

TaskWorkersPool::TaskWorkersPool(std::shared_ptr<TaskQueue> queue,
                                 const TaskWorkersPoolSettings& settings)
    : queue_(std::move(queue)), contractor_(std::make_shared<LaborContractor>(queue_, settings)) {
    Common::CheckExpression(queue_ != nullptr, "Queue");
}

TaskWorkersPool::~TaskWorkersPool() {
    queue_->Terminate(Common::Error(Messages::WorkersForcedToStop));
    Stop();
}

void TaskWorkersPool::Start() {
    if (started_) return;
    try {
        contractor_->Start();
        started_ = true;
    } catch (...) {
        const Common::Error error = Common::ConvertAnyExceptionToError();
        queue_->Terminate(Common::Error(Messages::WorkersForcedToStop));
        throw error;
    }
}

void TaskWorkersPool::Stop() {
    if (!started_) return;
    queue_->WaitForEnd();
    contractor_->WaitForWorkers();
    started_ = false;
}

Registration<TaskWorkflowStoppedCallback> TaskWorkersPool::RegisterStoppedCallback(
    const std::weak_ptr<TaskWorkflowStoppedCallback>& callback) {
    return contractor_->RegisterStoppedCallback(callback);
}

}  // namespace VizOdiziv::Concurrency
