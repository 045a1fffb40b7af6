#pragma once

#include <functional>

#include "core/threads/thread.h"
#include "tasks/task_workers_pool.h"

// Threads that do the work of an archive carry the operational context of whoever started them, and
// the environment of the agent's asynchronous service where there is one.
namespace VizOdiziv {

std::shared_ptr<Async::ThreadEnvironmentAccessor> GetArchiveThreadEnvironmentAccessor();

// The same settings with that accessor.
template <class Settings>
Settings SetArchiveThreadEnvironment(Settings settings) {
    settings.EnvironmentAccessor = GetArchiveThreadEnvironmentAccessor();
    return settings;
}

std::shared_ptr<Common::ThreadAccessor> CreateArchiveThread(
    std::function<void()> job, uint32_t priority = Common::NormalPriority);

}  // namespace VizOdiziv
