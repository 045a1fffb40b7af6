#include "hostdeck/exchange/task_manager.h"

#include <poll.h>
#include <sys/eventfd.h>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "hostdeck/exchange/exchange_folder.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/exchange/request_task.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::TraceErrorAtLevel4;

namespace {

constexpr uint32_t kMostWorkers = 1000;  // more than all containers together keep busy
constexpr int kTurn = 10'000;            // milliseconds, unless something comes
constexpr uint32_t kUpdatePeriod = 60;   // turns

Concurrency::SimpleTaskWorkflowSettings GetWorkflowSettings() {
    Concurrency::SimpleTaskWorkflowSettings settings;
    settings.WorkersCount = kMostWorkers;
    return settings;
}

}  // namespace

class TaskManager::Worker final : public Concurrency::Task {
public:
    Worker(TaskManager& manager, Request request)
        : manager_(manager), request_(std::move(request)) {}

private:
    void DoExecute() override {
        manager_.requests_.Finish(request_, manager_.Execute(request_));
        manager_.HireWorkers();
    }

    TaskManager& manager_;
    const Request request_;
};

TaskManager::TaskManager(HostdeckHandler& handler)
    : handler_(handler), stop_(eventfd(0, EFD_CLOEXEC)), workflow_(GetWorkflowSettings()) {}

bool TaskManager::Start() {
    try {
        const bool has_containers = IsParallelsServer();
        Common::TraceTextAtLevel1(has_containers ? u"Hostdeck: It is a pcs"
                                                 : u"Hostdeck: Pcs not found");
        observer_ = std::make_unique<FileObserver>(has_containers, requests_);
        workflow_.Start();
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
    workflow_.Stop();
}

void TaskManager::Run() {
    observer_->Update();
    HireWorkers();
    pollfd sources[] = {{observer_->GetDescriptor(), POLLIN, 0}, {stop_.Get(), POLLIN, 0}};
    for (uint32_t turn = 1; !sources[1].revents; ++turn) {
        if (turn % kUpdatePeriod == 0) observer_->Update();
        if (poll(sources, std::size(sources), kTurn) < 0) {
            if (errno == EINTR) continue;
            Error error(Messages::TaskManagerFailed);
            throw Common::AddPosixError(error, errno);
        }
        if (sources[0].revents) observer_->ReadEvents();
        HireWorkers();
    }
}

void TaskManager::HireWorkers() {
    while (auto request = requests_.Take())
        workflow_.ForcePushTask(std::make_shared<Worker>(*this, std::move(*request)), 1);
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
