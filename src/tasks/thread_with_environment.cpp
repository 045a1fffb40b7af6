#include "tasks/thread_with_environment.h"

#include <utility>

#include "core/threads/thread_pool.h"

namespace Async {
namespace {

// Tells callbacks from this one down, up to one that is suspended or has handled it.
void NotifyFrom(SynchronizationCallback* callback, uint64_t argument) {
    for (; callback; callback = callback->GetNext()) {
        ++callback->notification_count;
        if (callback->suspend_level > 0 || callback->OnSynchronization(argument)) return;
    }
}

// A callback that was told something while it was suspended hears of it when it becomes active.
void SetSuspendLevel(SynchronizationCallback& callback, int32_t level) {
    const bool was_active = callback.suspend_level <= 0;
    callback.suspend_level = level;
    if (!was_active && callback.suspend_level <= 0 && callback.notification_count != 0)
        NotifyFrom(&callback, 0);
}

class TlsSynchronizationCallbackStorage final : public SynchronizationCallbackStorage {
public:
    SynchronizationCallback* GetTop() override { return top_; }

    bool Push(SynchronizationCallback& callback) override {
        callback.SetNext(top_);
        if (top_) SetSuspendLevel(callback, callback.suspend_level + top_->suspend_level);
        top_ = &callback;
        return true;
    }

    SynchronizationCallback* Pop() override {
        SynchronizationCallback* const popped = top_;
        if (!popped) return nullptr;
        top_ = popped->GetNext();
        if (top_) SetSuspendLevel(*top_, popped->suspend_level);
        return popped;
    }

    void Notify(uint64_t argument) override { NotifyFrom(top_, argument); }

private:
    static thread_local SynchronizationCallback* top_;
};

thread_local SynchronizationCallback* TlsSynchronizationCallbackStorage::top_ = nullptr;

}  // namespace

AsyncService* GetAsyncServiceInstance() {
    AsyncService* service = nullptr;
    GetAsyncService(&service);
    return service;
}

std::shared_ptr<Common::ThreadAccessor> CreateThreadWithEnvironment(
    std::function<void()> job, uint32_t priority, std::shared_ptr<ThreadEnvironment> environment) {
    AsyncService* const service = GetAsyncServiceInstance();
    if (!environment && service) environment = service->GetThreadEnvironmentAccessor()->Capture();
    auto run = [job = std::move(job), environment = std::move(environment)]() mutable {
        const ThreadEnvironmentScope scope(nullptr, environment,
                                           ThreadEnvironmentScope::FreshThread);
        std::exchange(job, nullptr)();  // what it has brought along goes in the environment, too
    };
    return Common::CreateThread(std::move(run), priority);
}

ThreadEnvironmentScope::ThreadEnvironmentScope(ThreadEnvironmentAccessor* accessor,
                                               std::shared_ptr<ThreadEnvironment> environment,
                                               Mode mode)
    : environment_(std::move(environment)) {
    if (!environment_) return;
    if (mode != FreshThread) previous_ = accessor->Capture();
    environment_->Apply();
}

ThreadEnvironmentScope::~ThreadEnvironmentScope() {
    if (environment_) environment_->Leave();
    if (previous_) previous_->Restore();
}

SynchronizationCallbackStorage& GetSynchronizationCallbackStorage() {
    static TlsSynchronizationCallbackStorage own_storage;
    AsyncService* const service = GetAsyncServiceInstance();
    return service ? *service->GetSynchronizationCallbackStorage() : own_storage;
}

void NotifySynchronizationCallbacks(uint64_t argument) {
    GetSynchronizationCallbackStorage().Notify(argument);
}

}  // namespace Async
