#include "service/service_addon.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <stop_token>

#include "agent/service.h"
#include "core/common/exception.h"
#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "core/threads/thread_pool.h"
#include "service/addon_impl.h"
#include "service/messages.h"

namespace VizOdiziv {
namespace {

// Whose life cycles run one after the other: two at once would do everything twice.
class Application {
public:
    explicit Application(std::unique_ptr<ServiceLifeCycleHandlerFactory> factory)
        : factory_(std::move(factory)) {}

    std::unique_ptr<ServiceLifeCycleHandler> CreateHandler(Core::ComponentContainer& components) {
        return factory_->Create(components);
    }

    // Waits for the last one to end, unless it is stopped before.
    void Run(ServiceLifeCycleHandler& handler, const std::stop_token& stop) {
        std::unique_lock lock(mutex_);
        if (!ended_.wait(lock, stop, [&] { return !runs_; })) return;
        runs_ = true;
        lock.unlock();
        // What it throws must not end the agent.
        Common::TraceExceptionOf([&] { handler.OnInitialized(); }, 4);
        lock.lock();
        runs_ = false;
        ended_.notify_one();
    }

private:
    const std::unique_ptr<ServiceLifeCycleHandlerFactory> factory_;
    std::mutex mutex_;
    std::condition_variable_any ended_;
    bool runs_ = false;
};

class AddonLifeCycle final : public Core::ServiceAddOnLifeCycle, public Core::ServerStatusHandler {
public:
    AddonLifeCycle(Core::ServerEnvironment& environment, const std::string& name,
                   std::shared_ptr<Application> application, Core::ComponentContainer& components)
        : environment_(environment),
          name_(name),
          application_(std::move(application)),
          components_(components) {}
    ~AddonLifeCycle() override;

    Common::Error Start() override;
    bool IsStarted() override { return started_; }
    Common::Error Stop() override;

    void OnServerStatusChanged(uint32_t status) override;

private:
    void StartWorker();
    void StopWorker();

    Core::ServerEnvironment& environment_;
    const std::string name_;
    const std::shared_ptr<Application> application_;
    Core::ComponentContainer& components_;
    std::atomic<bool> started_ = false;

    std::mutex registration_;  // held by Start and Stop: one waits for the other
    bool registered_ = false;  // the environment has a pointer to this object

    std::mutex mutex_;  // held until a worker has started or ended
    // A new handler for each run: one that was asked to stop may stay stopped.
    std::unique_ptr<ServiceLifeCycleHandler> handler_;
    std::shared_ptr<Common::ThreadAccessor> worker_;  // from its start until it has ended
    std::stop_source stop_;                           // of the worker
};

AddonLifeCycle::~AddonLifeCycle() {
    if (registered_) Common::TraceExceptionOf([&] { Common::ThrowIfError(Stop()); }, 4);
    StopWorker();
}

Common::Error AddonLifeCycle::Start() {
    const std::lock_guard lock(registration_);
    try {
        if (!registered_)
            Common::ThrowIfError(environment_.RegisterStatusHandler(Common::Here(), *this));
        started_ = registered_ = true;
        return {};
    } catch (const Common::Error& error) {
        return Common::Error(Messages::CannotStartLifeCycle, name_)
            .With("TraceLevel", 1)
            .AddReason(error);
    }
}

Common::Error AddonLifeCycle::Stop() {
    const std::lock_guard lock(registration_);
    started_ = false;
    try {
        StopWorker();
        Common::ThrowIfError(environment_.UnregisterStatusHandler(Common::Here(), *this));
        registered_ = false;
        StopWorker();  // the server may have begun to run meanwhile
        return {};
    } catch (const Common::Error& error) {
        return Common::Error(Messages::CannotStopLifeCycle, name_)
            .With("TraceLevel", 1)
            .AddReason(error);
    }
}

void AddonLifeCycle::OnServerStatusChanged(uint32_t status) {
    if (status == Core::ServerRuns) StartWorker();
    if (status == Core::ServerStops) StopWorker();
}

void AddonLifeCycle::StartWorker() {
    const std::lock_guard lock(mutex_);
    if (worker_) return;
    handler_ = application_->CreateHandler(components_);
    stop_ = {};
    worker_ = Common::CreateThread(
        [this, stop = stop_.get_token()] { application_->Run(*handler_, stop); });
}

void AddonLifeCycle::StopWorker() {
    const std::lock_guard lock(mutex_);
    if (!worker_) return;
    stop_.request_stop();
    Common::TraceExceptionOf([&] { handler_->RequestStop(); }, 4);
    worker_->Wait();
    worker_.reset();
    handler_.reset();
}

class Addon final : public Core::ServiceAddOn, public Core::AddonImpl {
public:
    Addon(std::unique_ptr<ServiceLifeCycleHandlerFactory> factory, const std::string& description)
        : AddonImpl(description), application_(std::make_shared<Application>(std::move(factory))) {
        RegisterInterface<Core::ServiceAddOn>(*this);
    }

    std::shared_ptr<Core::ServiceAddOnLifeCycle> CreateLifeCycle(
        Core::ComponentContainer& components) override {
        auto& environment = Common::GetComponentByType<Core::ServerEnvironment>(
            components, Core::kServerEnvironmentId);
        return std::make_shared<AddonLifeCycle>(environment, GetDescription() + "LifeCycle",
                                                application_, components);
    }

private:
    const std::shared_ptr<Application> application_;
};

}  // namespace

std::unique_ptr<Core::Addon> CreateServiceAddon(
    std::unique_ptr<ServiceLifeCycleHandlerFactory> factory, const std::string& description) {
    return std::make_unique<Addon>(std::move(factory), description);
}

}  // namespace VizOdiziv
