#include "tasks/job_control.h"

#include <exception>
#include <new>

#include "core/common/error_record.h"
#include "core/common/exception.h"
#include "core/common/safe_assert.h"
#include "core/common/tracing.h"
#include "tasks/messages.h"
#include "tasks/thread_with_environment.h"

namespace Async {
namespace {

constexpr uint32_t kOperationFailed = 0xF90004;
constexpr uint32_t kNoHandler = 0xF90015;

// Inside an exception handler: what went wrong during the operation.
Common::Error DescribeException(Common::MessageId operation) try {
    const Common::String name = Common::Format(operation);
    const auto describe = [&](const auto& text, const auto&... arguments) {
        return Common::Error(text, name, arguments...).With("TraceLevel", 1);
    };
    try {
        throw;
    } catch (const Common::Error& error) {
        return describe(Messages::AsyncError).AddReason(error);
    } catch (const std::exception& exception) {
        return describe(Messages::AsyncStdException, exception.what());
    } catch (...) {
        if (!std::current_exception()) throw;  // the thread is being cancelled
        return describe(Messages::AsyncUnknownException);
    }
} catch (const std::bad_alloc&) {
    return Common::Error(Common::GetOutOfMemoryErrorRecord());
}

// The result as the caller gets it: a failure behind the name of the operation.
Common::Error Describe(const Common::Error& result, const OperationInfo* info) {
    if (!result || !info) return result;
    try {
        const auto [location, text] = info->Describe();
        return Common::Error(
                   Common::MakeWideTextErrorRecord(kOperationFailed, text.c_str(), location))
            .AddReason(result);
    } catch (...) {
        Common::TraceErrorAtLevel4(Common::ConvertAnyExceptionToError());
        return result;
    }
}

class CancellableJobControl final : public JobControl, public VizOdiziv::CancelCallback {
public:
    void OnCancel() override { Cancel(); }
};

}  // namespace

JobControl::~JobControl() { SAFE_ASSERT(!run_ && "Premature JobControl destruction."); }

void JobControl::Perform(Action& action, ActionHandler* handler, const OperationInfo* info) {
    Lock lock(mutex_);
    SAFE_ASSERT(!run_ && "State logic broken. Second Perform() called.");
    if (run_) return;
    run_ = Run{.handler = handler};
    if (cancellation_ == Cancellation::Requested) {
        run_->result = Common::Error(Messages::AsyncCanceled);
        return Finish(std::move(lock), Cancellation::None);
    }
    lock.unlock();

    std::shared_ptr<Job> job;
    std::optional<Common::Error> failure;
    try {
        job = action.Perform(*this);
    } catch (...) {
        failure = DescribeException(Messages::AsyncPerform);
        Common::TraceErrorAtLevel4(*failure);
    }

    lock.lock();
    if (failure) {
        run_->result = std::move(failure);
        return Finish(std::move(lock), Cancellation::None);
    }
    run_->info = info;
    run_->started = true;
    run_->job = std::move(job);
    Continue(std::move(lock));
}

void JobControl::Completed(const Common::Error& result) {
    Lock lock(mutex_);
    const bool is_first = run_ && !run_->result;
    SAFE_ASSERT(is_first && "State logic broken. Second Completed() called.");
    if (!is_first) return;
    run_->result = result;
    Continue(std::move(lock));
}

void JobControl::Cancel() {
    Lock lock(mutex_);
    if (cancellation_ != Cancellation::None) return;
    cancellation_ = Cancellation::Requested;
    Continue(std::move(lock));
}

// Does what is due after an event. The thread that passes the cancellation to the job holds the
// result back until it is done with it.
void JobControl::Continue(Lock lock) {
    if (!run_ || !run_->started || cancellation_ == Cancellation::BeingPassed) return;

    if (cancellation_ == Cancellation::Requested && !run_->result) {
        cancellation_ = Cancellation::BeingPassed;
        const std::shared_ptr<Job> job = run_->job;
        lock.unlock();
        if (job) Common::TraceExceptionOf([&] { job->Cancel(); });  // a failure doesn't end it
        lock.lock();
        cancellation_ = Cancellation::Passed;
    }
    if (!run_->result) return;

    // A cancellation that the action didn't heed, or never heard of, is left for the next run.
    const bool is_heeded = cancellation_ == Cancellation::Passed &&
                           run_->result->FindByCode(Messages::AsyncCanceled.code);
    const bool is_left = cancellation_ != Cancellation::None && !is_heeded;
    Finish(std::move(lock), is_left ? Cancellation::Requested : Cancellation::None);
}

void JobControl::Finish(Lock lock, Cancellation left) {
    const Run run = std::move(*run_);
    run_.reset();
    cancellation_ = left;
    lock.unlock();  // from here on the control may be gone

    if (!run.handler) {
        return Common::TraceErrorAtLevel4(Common::Error(
            kNoHandler, "Can't perform JobControl::SafeFinishRun with null handler."));
    }
    try {
        run.handler->Completed(Describe(*run.result, run.info));
    } catch (...) {
        Common::TraceErrorAtLevel4(DescribeException(Messages::AsyncFinalizeRun));
    }
}

void WaitingHandler::Completed(const Common::Error& result) {
    result_ = result;
    completed_.Set();
}

Common::Error WaitingHandler::Wait() {
    NotifySynchronizationCallbacks(0);
    completed_.Wait();
    return result_;
}

Common::Error PerformSynchronously(Action& action, VizOdiziv::Canceller& canceller) {
    const auto control = std::make_shared<CancellableJobControl>();
    const auto registration = canceller.RegisterCancelCallback(control);
    WaitingHandler handler(true);
    control->Perform(action, &handler);
    return handler.Wait();
}

std::shared_ptr<Job> BindToJobLife(const std::shared_ptr<Job>& job,
                                   const std::shared_ptr<void>& companion) {
    if (!companion) return job;
    for (int attempt = 0; attempt < 8; ++attempt) {
        try {
            return {job.get(), [owner = job, kept = companion](Job*) mutable {
                        owner.reset();
                        kept.reset();
                    }};
        } catch (const std::bad_alloc&) {
        }
    }
    if (job) job->Cancel();
    return job;
}

}  // namespace Async
