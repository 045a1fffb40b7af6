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
    void TellListeners();  // until the notifier ends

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
    Common::WaitUnlessCurrent(thread_);
}

void ChangeNotifier::Enable(const std::shared_ptr<ChangeListener>& listener,
                            ChangeListener::Callback callback) {
    const std::lock_guard lock(state_->mutex);
    if (callback && !thread_)
        thread_ = Common::CreateThread([state = state_] { state->TellListeners(); });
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

void ChangeNotifier::State::TellListeners() {
    std::unique_lock lock(mutex);
    while (true) {
        wake.wait(lock, [this] { return ends || !due.empty(); });
        if (ends) return;
        std::shared_ptr<ChangeListener> listener = due.front().lock();
        due.pop_front();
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
