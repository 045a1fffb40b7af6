#include "hostdeck/exchange/task_manager.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <mutex>
#include <vector>

#include "core/common/exception.h"
#include "core/common/trace_limit.h"
#include "core/common/tracing.h"
#include "hostdeck/exchange/exchange_folder.h"
#include "hostdeck/exchange/execute_request.h"
#include "hostdeck/exchange/file_observer.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/settings.h"
#include "tasks/thread_with_environment.h"

namespace VizOdiziv::Hostdeck {

using Clock = std::chrono::steady_clock;
using Common::Error;
using namespace std::chrono_literals;

namespace {

constexpr int kTurn = 10'000;         // milliseconds, unless something comes
constexpr auto kUpdatePeriod = 1min;  // however much comes
constexpr auto kLongestGoodbye = 3s;  // for answers that are being written

}  // namespace

class TaskManager::Workers : public std::enable_shared_from_this<Workers> {
public:
    explicit Workers(HostdeckHandler& handler) : handler_{handler, requests_.GetStopToken(), {}} {}

    void Start();
    void Close() { requests_.Close(); }
    void Stop();

private:
    using Routine = void (Workers::*)();
    void StartThread(Routine routine);

    void Observe();
    void HireWorker();
    void Work();
    RequestKind Execute(const Request& request);
    void Scan(const std::string& root, bool is_new);

    RequestList requests_;
    HandlerAccess handler_;
    std::unique_ptr<FileObserver> observer_;

    std::mutex mutex_;  // guards the threads; some may have ended
    std::vector<std::shared_ptr<Common::ThreadAccessor>> threads_;
};

TaskManager::TaskManager(HostdeckHandler& handler) : workers_(std::make_shared<Workers>(handler)) {}

bool TaskManager::Start() {
    try {
        workers_->Start();
        return true;
    } catch (const Error& error) {
        Common::TraceErrorAtLevel4(Error(Messages::TaskManagerNotStarted).AddReason(error));
        return false;
    }
}

void TaskManager::Close() { workers_->Close(); }
void TaskManager::Stop() { workers_->Stop(); }

void TaskManager::Workers::Start() {
    observer_ = std::make_unique<FileObserver>(requests_);
    StartThread(&Workers::Observe);
}

void TaskManager::Workers::Stop() {
    Close();
    if (!observer_) return;
    observer_->WakeUp();
    std::unique_lock(handler_.mutex).unlock();  // once nobody uses it any more

    const auto end = Clock::now() + kLongestGoodbye;
    // They may still bring others, who find nothing to do.
    for (std::unique_lock lock(mutex_); !threads_.empty(); lock.lock()) {
        const auto thread = std::move(threads_.back());
        threads_.pop_back();
        lock.unlock();
        thread->Wait(std::max<int64_t>(0, (end - Clock::now()) / 1ms));
    }
}

// Each thread shares the workers: they end with the last one.
void TaskManager::Workers::StartThread(Routine routine) {
    auto run = [workers = shared_from_this(), routine] {
        try {
            std::invoke(routine, *workers);
        } catch (...) {
            const Error failure(Messages::TaskManagerFailed);
            Common::TraceErrorAtLevel4(Common::ConvertAnyExceptionToError(failure));
        }
    };
    const std::lock_guard lock(mutex_);
    std::erase_if(threads_, [](const auto& thread) { return thread->GetResult() == 0; });
    threads_.push_back(Async::CreateThreadWithEnvironment(std::move(run)));
}

void TaskManager::Workers::Observe() {
    for (auto update = Clock::now(); !requests_.GetStopToken().stop_requested();) {
        if (Clock::now() >= update) {
            Common::TraceLimit::StartMinute();
            requests_.Add({"", "/", RequestKind::Watch});  // the list of containers may hang
            update = Clock::now() + kUpdatePeriod;
        }
        HireWorker();
        observer_->WaitForRequests(kTurn);
    }
}

// When no thread can be had, the requests wait for those at work, or for the next turn.
void TaskManager::Workers::HireWorker() {
    if (requests_.HasNext()) Common::TraceExceptionOf([&] { StartThread(&Workers::Work); });
}

void TaskManager::Workers::Work() {
    while (const auto request = requests_.Take()) {
        HireWorker();
        const Common::TraceLimit limit(request->root);
        requests_.Finish(*request, Execute(*request));
    }
}

// Gives the kind that the request turned out to be. A folder that fails is watched again, as a new
// one, when its turn comes.
RequestKind TaskManager::Workers::Execute(const Request& request) {
    const std::string& root = request.root;
    try {
        switch (request.kind) {
            case RequestKind::Watch:
                if (root.empty())
                    observer_->Update();
                else if (observer_->Watch(root))
                    Scan(root, true);
                break;
            case RequestKind::Scan:
                Scan(root, false);
                break;
            default:
                return ExecuteRequest(request, handler_);
        }
    } catch (...) {
        Common::TraceErrorAtLevel4(Common::ConvertAnyExceptionToError());
        requests_.Forget(root);
        observer_->Forget(root);
    }
    return request.kind;
}

void TaskManager::Workers::Scan(const std::string& root, bool is_new) {
    const auto names = ListRequests(root, RequestList::kCapacity, is_new, requests_.GetStopToken());
    for (const std::string& name : names) requests_.Add({root, name});
    if (names.size() == RequestList::kCapacity)  // there may be more
        requests_.Add({root, "", RequestKind::Scan});
}

}  // namespace VizOdiziv::Hostdeck
