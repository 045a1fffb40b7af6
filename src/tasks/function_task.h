#pragma once

#include <functional>

#include "core/common/tracing.h"
#include "tasks/task.h"

namespace VizOdiziv::Concurrency {

// Calls a function. What that throws is traced, and ends nothing else.
class FunctionTask final : public Task {
public:
    explicit FunctionTask(std::function<void()> function) : function_(std::move(function)) {}

private:
    void DoExecute() override { function_(); }
    void OnError(const Common::Error& error) override { Common::TraceErrorAtLevel4(error); }

    const std::function<void()> function_;
};

}  // namespace VizOdiziv::Concurrency
