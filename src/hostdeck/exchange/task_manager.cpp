#include "hostdeck/exchange/task_manager.h"

#include <poll.h>
#include <sys/eventfd.h>

#include <chrono>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "hostdeck/exchange/exchange_folder.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/exchange/request_task.h"
#include "hostdeck/settings.h"
#include "tasks/thread_environment.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::TraceErrorAtLevel4;

namespace {

constexpr int kTurn = 10'000;                            // milliseconds, unless something comes
constexpr auto kUpdatePeriod = std::chrono::minutes(1);  // however much comes

}  // namespace

TaskManager::TaskManager(HostdeckHandler& handler)
    : handler_(handler), stop_(eventfd(0, EFD_CLOEXEC)) {}

bool TaskManager::Start() {
    try {
        const bool has_containers = IsParallelsServer();
        Common::TraceTextAtLevel1(has_containers ? u"Hostdeck: It is a pcs"
                                                 : u"Hostdeck: Pcs not found");
        observer_ = std::make_unique<FileObserver>(has_containers, requests_);
    } catch (const Error& error) {
        TraceErrorAtLevel4(Error(Messages::TaskManagerNotStarted).AddReason(error));
        return false;
    }
    const auto run = [](void* manager) -> uint32_t {
        try {
            static_cast<TaskManager*>(manager)->Run();
            return 0;
        } catch (...) {
            const Error failure(Messages::TaskManagerFailed);
            TraceErrorAtLevel4(Common::ConvertAnyExceptionToError(failure));
            return 1;
        }
    };
    thread_ = std::make_unique<Common::Thread>(run, this);
    return true;
}

void TaskManager::Stop() {
    if (!thread_) return;
    requests_.Close();
    eventfd_write(stop_.Get(), 1);
    thread_->Wait();
    thread_.reset();
    // They may still bring others, who find nothing to do.
    for (std::unique_lock lock(mutex_); !workers_.empty(); lock.lock()) {
        const auto worker = std::move(workers_.back());
        workers_.pop_back();
        lock.unlock();
        worker->Wait();
    }
}

void TaskManager::Run() {
    using Clock = std::chrono::steady_clock;
    pollfd sources[] = {{observer_->GetDescriptor(), POLLIN, 0}, {stop_.Get(), POLLIN, 0}};
    for (auto update = Clock::now(); !sources[1].revents;) {
        if (Clock::now() >= update) {
            observer_->Update();
            update = Clock::now() + kUpdatePeriod;
        }
        HireWorker();
        if (poll(sources, std::size(sources), kTurn) < 0) {
            if (errno == EINTR) continue;
            Error error(Messages::TaskManagerFailed);
            throw Common::AddPosixError(error, errno);
        }
        if (sources[0].revents) observer_->ReadEvents();
    }
}

// When no thread can be had, the requests wait for those at work, or for the next turn.
void TaskManager::HireWorker() {
    if (!requests_.HasNext()) return;
    const auto work = [](void* manager) -> uint32_t {
        static_cast<TaskManager*>(manager)->Work();
        return 0;
    };
    Common::TraceExceptionOf([&] {
        const std::lock_guard lock(mutex_);
        std::erase_if(workers_, [](const auto& worker) { return worker->GetResult() == 0; });
        workers_.push_back(Async::CreateThreadWithEnvironment(work, this));
    });
}

void TaskManager::Work() {
    Common::TraceExceptionOf([&] {
        while (const auto request = requests_.Take()) {
            HireWorker();
            requests_.Finish(*request, Execute(*request));
        }
    });
}

// Gives the kind that the request turned out to be.
RequestKind TaskManager::Execute(const Request& request) {
    try {
        if (!request.name.empty()) return ExecuteRequest(request, handler_);
        Scan(request);
    } catch (...) {
        TraceErrorAtLevel4(Common::ConvertAnyExceptionToError());
    }
    return request.kind;
}

void TaskManager::Scan(const Request& folder) {
    const bool is_first = folder.kind == RequestKind::FirstScan;
    const auto names =
        ListRequests(folder.root, RequestList::kCapacity, is_first, requests_.GetStopToken());
    for (const std::string& name : names) requests_.Add({folder.root, name});
    if (names.size() == RequestList::kCapacity)  // there may be more
        requests_.Add({folder.root, "", RequestKind::Scan});
}

}  // namespace VizOdiziv::Hostdeck
