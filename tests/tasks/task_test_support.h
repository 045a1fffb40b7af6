#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "tasks/task.h"

namespace VizOdiziv::Concurrency {

constexpr std::chrono::milliseconds kNoWait(0);

struct WorkTask : Task {
    explicit WorkTask(std::function<void()> task_work) : work(std::move(task_work)) {}
    void DoExecute() override { work(); }
    const std::function<void()> work;
};

inline std::shared_ptr<Task> MakeTask(std::function<void()> work) {
    return std::make_shared<WorkTask>(std::move(work));
}

// A task that writes its name.
inline std::shared_ptr<Task> MakeTask(std::string name, std::string& log) {
    return MakeTask([name, &log] { log += name; });
}

// Writes "+" for a task that ran and "-" for a cancelled one, behind its name.
struct Listener : TaskObserver {
    Listener(std::string listener_name, std::string& listener_log)
        : name(std::move(listener_name)), log(listener_log) {}
    void OnTaskExecuted() override { log += name + "+"; }
    void OnTaskCancelled() override { log += name + "-"; }
    const std::string name;
    std::string& log;
};

}  // namespace VizOdiziv::Concurrency
