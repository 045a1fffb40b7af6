#include "core/threads/thread_pool.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <mutex>
#include <vector>

#include "core/common/error.h"
#include "core/common/safe_assert.h"

namespace Common {

// A thread of the pool, and the accessor of its job. The pool owns it while it is idle. While it is
// out it owns itself, and goes back when its job has finished and the caller has released it.
class PoolWorker final : public ThreadAccessor {
public:
    PoolWorker() {
        if (!thread_.GetHandle()) throw Error(7);
    }
    ~PoolWorker() override;

    void LeavePool(std::shared_ptr<PoolImpl> pool) { pool_ = std::move(pool); }
    void Begin(ThreadRoutine* routine, void* argument, uint32_t priority);
    void Release();

    void Wait() override { Wait(0xFFFFFFFF); }
    bool Wait(uint32_t milliseconds) override;
    void Terminate() override { SAFE_ASSERT(!"not supported for a pool thread"); }
    pthread_t GetHandle() override { return thread_.GetHandle(); }
    void SetPriority(uint32_t) override { SAFE_ASSERT(!"not supported for a pool thread"); }
    uint32_t GetPriority() override { return priority_; }
    uint32_t GetResult() override;

private:
    uint32_t RunJobs();
    void GoBack();

    std::shared_ptr<PoolImpl> pool_;  // while it is out

    ThreadRoutine* routine_ = nullptr;
    void* argument_ = nullptr;
    uint32_t priority_ = NormalPriority;

    std::mutex mutex_;  // guards what follows
    std::condition_variable changed_;
    uint32_t result_ = 0xFFFFFFFF;
    bool finished_ = true;  // no job is at work
    bool released_ = false;
    bool stop_ = false;

    // The last member, since it uses the others at once.
    Thread thread_{[](void* worker) { return static_cast<PoolWorker*>(worker)->RunJobs(); }, this};
};

class PoolImpl : public std::enable_shared_from_this<PoolImpl> {
public:
    PoolImpl() { idle_.reserve(kMaxIdle); }  // for GiveBack, which must not fail
    ~PoolImpl();

    std::unique_ptr<PoolWorker> Take();
    void GiveBack(std::unique_ptr<PoolWorker> worker);
    void Clear();

private:
    static constexpr size_t kMaxIdle = 16;

    std::mutex mutex_;
    std::vector<std::unique_ptr<PoolWorker>> idle_;
    size_t active_ = 0;
};

PoolWorker::~PoolWorker() {
    {
        const std::lock_guard lock(mutex_);
        stop_ = true;
        changed_.notify_all();
    }
    thread_.Wait();
}

void PoolWorker::Begin(ThreadRoutine* routine, void* argument, uint32_t priority) {
    routine_ = routine;
    argument_ = argument;
    priority_ = priority;
    const std::lock_guard lock(mutex_);
    result_ = 0xFFFFFFFF;
    finished_ = false;
    released_ = false;
    changed_.notify_all();
}

void PoolWorker::Release() {
    std::unique_lock lock(mutex_);
    released_ = true;
    if (!finished_) return;
    lock.unlock();
    GoBack();
}

bool PoolWorker::Wait(uint32_t milliseconds) {
    const auto finished = [this] { return finished_; };
    std::unique_lock lock(mutex_);
    if (milliseconds != 0xFFFFFFFF) {
        return changed_.wait_for(lock, std::chrono::milliseconds(milliseconds), finished);
    }
    changed_.wait(lock, finished);
    return true;
}

uint32_t PoolWorker::GetResult() {
    const std::lock_guard lock(mutex_);
    return result_;
}

uint32_t PoolWorker::RunJobs() {
    std::unique_lock lock(mutex_);
    while (true) {
        changed_.wait(lock, [this] { return stop_ || !finished_; });
        if (stop_) return 0;
        lock.unlock();

        const bool own_priority = priority_ != NormalPriority;
        if (own_priority) thread_.SetPriority(priority_);
        const uint32_t result = routine_(argument_);
        if (own_priority) thread_.SetPriority(NormalPriority);

        lock.lock();
        result_ = result;
        finished_ = true;
        changed_.notify_all();
        if (!released_) continue;
        lock.unlock();
        GoBack();
        lock.lock();
    }
}

void PoolWorker::GoBack() {
    const auto pool = std::move(pool_);
    pool->GiveBack(std::unique_ptr<PoolWorker>(this));
}

PoolImpl::~PoolImpl() {
    SAFE_ASSERT(idle_.empty() && "All free threads must be stopped");
    // These came back from jobs that outlived the pool. This may run on the thread of one of them,
    // which can't wait for its own end, so they stay idle for good.
    for (auto& worker : idle_) worker.release();
}

std::unique_ptr<PoolWorker> PoolImpl::Take() {
    std::unique_ptr<PoolWorker> worker;
    {
        const std::lock_guard lock(mutex_);
        if (!idle_.empty()) {
            worker = std::move(idle_.back());
            idle_.pop_back();
        }
    }
    if (!worker) worker = std::make_unique<PoolWorker>();
    worker->LeavePool(shared_from_this());
    const std::lock_guard lock(mutex_);
    ++active_;
    return worker;
}

void PoolImpl::GiveBack(std::unique_ptr<PoolWorker> worker) {
    {
        const std::lock_guard lock(mutex_);
        --active_;
        if (idle_.size() < kMaxIdle) {
            idle_.push_back(std::move(worker));
        } else {
            idle_.back().swap(worker);
        }
    }
    worker.reset();  // the displaced one ends without the lock
}

void PoolImpl::Clear() {
    std::vector<std::unique_ptr<PoolWorker>> stopped;  // they end without the lock
    stopped.reserve(kMaxIdle);
    std::unique_lock lock(mutex_);
    stopped.swap(idle_);
    const size_t active = active_;
    lock.unlock();
    SAFE_ASSERT(active == 0 && "All active threads must be finished before calling Clear()");
}

ThreadPoolImpl::ThreadPoolImpl() : pool_(std::make_shared<PoolImpl>()) {}

ThreadPoolImpl::~ThreadPoolImpl() { Clear(); }

std::shared_ptr<ThreadAccessor> ThreadPoolImpl::Start(ThreadRoutine* routine, void* argument,
                                                      uint32_t priority) {
    const std::shared_ptr<PoolWorker> worker(pool_->Take().release(),
                                             [](PoolWorker* released) { released->Release(); });
    worker->Begin(routine, argument, priority);
    return worker;
}

void ThreadPoolImpl::Clear() { pool_->Clear(); }

namespace {

std::atomic<bool> g_default_pool_ended = false;

class DefaultThreadPool final : public ThreadPoolImpl {
public:
    ~DefaultThreadPool() override { g_default_pool_ended = true; }
};

ThreadPoolImpl& GetDefaultThreadPool() {
    static DefaultThreadPool pool;
    if (g_default_pool_ended) {
        SAFE_ASSERT(!"Default thread pool is already deinitialized");
        std::abort();
    }
    return pool;
}

}  // namespace

std::shared_ptr<ThreadAccessor> CreateThread(ThreadRoutine* routine, void* argument,
                                             uint32_t priority) {
    return GetDefaultThreadPool().Start(routine, argument, priority);
}

std::shared_ptr<ThreadAccessor> CreateThread(std::function<void()> job, uint32_t priority) {
    const auto run = [](void* argument) -> uint32_t {
        const std::unique_ptr<std::function<void()>> job(
            static_cast<std::function<void()>*>(argument));
        (*job)();
        return 0;
    };
    auto argument = std::make_unique<std::function<void()>>(std::move(job));
    auto thread = CreateThread(run, argument.get(), priority);
    argument.release();  // the thread's now
    return thread;
}

void ClearDefaultThreadPool() { GetDefaultThreadPool().Clear(); }

}  // namespace Common
