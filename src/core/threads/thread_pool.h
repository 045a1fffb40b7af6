#pragma once

#include <functional>
#include <memory>

#include "core/threads/thread.h"

namespace Common {

class PoolImpl;

// Runs jobs on threads that it keeps for the next ones: up to 16 wait, the last one used goes
// first. There is no limit to the jobs at work.
class ThreadPoolImpl {
public:
    ThreadPoolImpl();
    virtual ~ThreadPoolImpl();  // clears the pool

    // Starts a job, which goes on when its accessor is destroyed. A priority other than normal
    // holds for this job only. A job can't be terminated and keeps its priority: to ask is a safe
    // assertion. Throws when no thread can be had.
    std::shared_ptr<ThreadAccessor> Start(ThreadRoutine* routine, void* argument,
                                          uint32_t priority = NormalPriority);

    // Ends the waiting threads. No job may be at work.
    void Clear();

private:
    const std::shared_ptr<PoolImpl> pool_;  // shared with the jobs at work
};

// The same on the process-wide pool, which lives from its first use to process exit; a call after
// that aborts. A job always runs in the security context of the process.
std::shared_ptr<ThreadAccessor> CreateThread(ThreadRoutine* routine, void* argument,
                                             uint32_t priority = NormalPriority);

// The same for a job that brings along what it needs. That is gone when the job has finished, whose
// result is 0.
std::shared_ptr<ThreadAccessor> CreateThread(std::function<void()> job,
                                             uint32_t priority = NormalPriority);

// Waits for a job, but not on its own thread: the destructor of what it works for runs there when
// the job lets go of the last reference. Null is no job.
inline void WaitUnlessCurrent(const std::shared_ptr<ThreadAccessor>& job) {
    if (job && !pthread_equal(job->GetHandle(), pthread_self())) job->Wait();
}

void ClearDefaultThreadPool();  // as ThreadPoolImpl::Clear

}  // namespace Common
