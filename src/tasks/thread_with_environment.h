#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "agent/async_service.h"
#include "core/threads/thread.h"

// Threads that carry the environment of whoever started them, and what the agent's asynchronous
// service has to say about a thread.
namespace Async {

// Null where the agent has no such service.
AsyncService* GetAsyncServiceInstance();

// Starts a thread in the given environment; without one, in that of the calling thread at this
// moment. Throws when no thread can be had.
std::shared_ptr<Common::ThreadAccessor> CreateThreadWithEnvironment(
    std::function<void()> job, uint32_t priority = Common::NormalPriority,
    std::shared_ptr<ThreadEnvironment> environment = nullptr);

// Puts an environment in place for a scope. A fresh thread has none of its own to be restored.
class ThreadEnvironmentScope {
public:
    enum Mode : uint32_t { RestorePrevious = 0, FreshThread = 1 };

    // No environment changes nothing; only then may the accessor be null.
    ThreadEnvironmentScope(ThreadEnvironmentAccessor* accessor,
                           std::shared_ptr<ThreadEnvironment> environment,
                           Mode mode = RestorePrevious);
    ThreadEnvironmentScope(const ThreadEnvironmentScope&) = delete;
    ThreadEnvironmentScope& operator=(const ThreadEnvironmentScope&) = delete;
    ~ThreadEnvironmentScope();

private:
    const std::shared_ptr<ThreadEnvironment> environment_;
    std::shared_ptr<ThreadEnvironment> previous_;
};

// The agent's storage, or the module's own where the agent has no service.
SynchronizationCallbackStorage& GetSynchronizationCallbackStorage();

// To be called by a thread that is about to block for long.
void NotifySynchronizationCallbacks(uint64_t argument);

}  // namespace Async
