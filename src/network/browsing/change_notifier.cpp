#include "network/browsing/change_notifier.h"

#include <condition_variable>
#include <list>
#include <mutex>

#include "core/common/tracing.h"
#include "core/threads/thread_pool.h"

namespace Network {

struct ChangeNotifier::State {
    using Queue = std::list<std::weak_ptr<ChangeListener>>;

    void Add(const std::shared_ptr<ChangeListener>& listener) {
        waiting.remove_if([](const auto& other) { return other.expired(); });
        if (!listener->OnChange || listener->IsQueued) return;
        waiting.push_back(listener);
        listener->IsQueued = true;
    }

    std::mutex mutex;
    std::condition_variable wake;
    Queue waiting;  // for the next change
    Queue due;      // to be told of one
    bool ends = false;
};

ChangeNotifier::ChangeNotifier() : state_(std::make_shared<State>()) {}

ChangeNotifier::~ChangeNotifier() {
    {
        const std::lock_guard lock(state_->mutex);
        state_->ends = true;
    }
    state_->wake.notify_one();
    if (thread_ && !pthread_equal(thread_->GetHandle(), pthread_self())) thread_->Wait();
}

void ChangeNotifier::Enable(const std::shared_ptr<ChangeListener>& listener,
                            ChangeListener::Callback callback) {
    const std::lock_guard lock(state_->mutex);
    if (callback && !thread_) {
        auto state = std::make_unique<std::shared_ptr<State>>(state_);
        thread_ = Common::CreateThread(Run, state.get());
        state.release();
    }
    listener->OnChange.swap(callback);  // the earlier one goes when the mutex is free
    state_->Add(listener);
}

void ChangeNotifier::Rearm(const std::shared_ptr<ChangeListener>& listener) {
    const std::lock_guard lock(state_->mutex);
    state_->Add(listener);
}

void ChangeNotifier::Notify() {
    const std::lock_guard lock(state_->mutex);
    state_->due.splice(state_->due.end(), state_->waiting);
    if (!state_->due.empty()) state_->wake.notify_one();
}

uint32_t ChangeNotifier::Run(void* argument) {
    const std::unique_ptr<std::shared_ptr<State>> owner(
        static_cast<std::shared_ptr<State>*>(argument));
    State& state = **owner;
    std::unique_lock lock(state.mutex);
    while (true) {
        state.wake.wait(lock, [&] { return state.ends || !state.due.empty(); });
        if (state.ends) return 0;
        std::shared_ptr<ChangeListener> listener = state.due.front().lock();
        state.due.pop_front();
        if (!listener) continue;
        listener->IsQueued = false;
        ChangeListener::Callback callback = listener->OnChange;

        lock.unlock();
        if (callback) Common::TraceExceptionOf([&] { callback(listener); });
        callback = nullptr;
        listener.reset();
        lock.lock();
    }
}

}  // namespace Network
