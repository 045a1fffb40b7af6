#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include "core/common/error.h"
#include "core/threads/event.h"
#include "tasks/canceller.h"

// Actions that run alongside their caller and report their end, once, on any thread.
namespace Async {

// A running action of the agent's. The order of the virtual functions is part of the interface.
class Job {
public:
    virtual ~Job() = default;
    virtual void Reserved2() = 0;  // these two are only used inside the agent
    virtual void Reserved3() = 0;

    // Asks the action to end early. It still reports its end, normally as canceled.
    virtual void Cancel() = 0;
};

class ActionHandler {
public:
    virtual ~ActionHandler() = default;
    virtual void Completed(const Common::Error& result) = 0;
};

class Action {
public:
    virtual ~Action() = default;

    // Starts the action, which may complete before this returns. An action without a job cannot be
    // cancelled; one that throws has not started and doesn't complete.
    virtual std::shared_ptr<Job> Perform(ActionHandler& handler) = 0;
};

// Names an operation in the error that says it failed.
class OperationInfo {
public:
    virtual ~OperationInfo() = default;
    virtual std::pair<Common::SourceLocation, Common::String> Describe() const = 0;
};

// Stands between an action and its caller, whose handler gets exactly one result for each run,
// whatever the order in which start, end and cancellation of the action arrive.
//
// It serves one run at a time; the handler may start the next one or destroy the control. A
// cancellation that came too late for its run, or before any, cancels the next run before its
// action starts. Any thread may cancel at any time.
class JobControl : public ActionHandler {
public:
    ~JobControl() override;  // not during a run

    // The handler and the info, which may be null, are used until the result is delivered.
    void Perform(Action& action, ActionHandler* handler, const OperationInfo* info = nullptr);

    void Completed(const Common::Error& result) override;  // for the action
    void Cancel();

private:
    struct Run {
        ActionHandler* handler = nullptr;
        const OperationInfo* info = nullptr;
        bool started = false;  // the action's start has returned
        std::shared_ptr<Job> job = nullptr;
        std::optional<Common::Error> result = std::nullopt;
    };
    enum class Cancellation : uint8_t { None, Requested, BeingPassed, Passed };
    using Lock = std::unique_lock<std::mutex>;

    void Continue(Lock lock);
    void Finish(Lock lock, Cancellation left);

    std::mutex mutex_;
    std::optional<Run> run_;
    Cancellation cancellation_ = Cancellation::None;
};

// Lets a thread wait for a result. With auto reset each result releases one waiting thread.
class WaitingHandler final : public ActionHandler {
public:
    explicit WaitingHandler(bool auto_reset) : completed_(!auto_reset, false) {}

    void Completed(const Common::Error& result) override;
    Common::Error Wait();

private:
    Common::Event completed_;
    Common::Error result_;
};

// Runs an action to its end, which the canceller can bring about early, and gives its result.
Common::Error PerformSynchronously(Action& action, VizOdiziv::Canceller& canceller);

// The job, as a pointer that keeps the companion alive until its last copy has released the job.
// Without memory for that the job is cancelled and the companion not kept.
std::shared_ptr<Job> BindToJobLife(const std::shared_ptr<Job>& job,
                                   const std::shared_ptr<void>& companion);

}  // namespace Async
