#pragma once

#include <functional>
#include <list>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

#include "core/common/tracing.h"

// Callbacks are registered by weak reference, so nobody keeps one alive, and called in the order in
// which they registered, without any lock: a callback may register, unregister or notify. What it
// throws is traced, and the next one is called.
namespace VizOdiziv {

template <class Callback>
class Registrator {
public:
    using Call = std::function<void(Callback&)>;
    using Callbacks = std::list<std::weak_ptr<Callback>>;
    using Position = typename Callbacks::iterator;

    // A callback that comes after the signal is called at once.
    Position Add(const std::weak_ptr<Callback>& callback) {
        Callbacks added{callback};
        const Position position = added.begin();
        Call signal;
        {
            const std::lock_guard guard(mutex_);
            signal = signal_;
            callbacks_.splice(callbacks_.end(), added);
        }
        if (signal) Invoke(callback, signal);
        return position;
    }

    void Remove(Position position) {
        Callbacks removed;  // freed without the lock
        const std::lock_guard guard(mutex_);
        removed.splice(removed.end(), callbacks_, position);
    }

    void ForEach(const Call& call) const {
        for (const auto& callback : Snapshot()) Invoke(callback, call);
    }

    // Keeps the call for those who come later. False when there is a signal already.
    bool Signal(const Call& call) {
        std::vector<std::weak_ptr<Callback>> callbacks;
        {
            const std::lock_guard guard(mutex_);
            if (signal_) return false;
            callbacks.assign(callbacks_.begin(), callbacks_.end());
            signal_ = call;
        }
        for (const auto& callback : callbacks) Invoke(callback, call);
        return true;
    }

    bool IsSignalled() const {
        const std::lock_guard guard(mutex_);
        return signal_ != nullptr;
    }

    void Rearm() {
        Call old;  // freed without the lock
        const std::lock_guard guard(mutex_);
        old.swap(signal_);
    }

private:
    std::vector<std::weak_ptr<Callback>> Snapshot() const {
        const std::lock_guard guard(mutex_);
        return {callbacks_.begin(), callbacks_.end()};
    }

    static void Invoke(const std::weak_ptr<Callback>& callback, const Call& call) {
        if (const auto alive = callback.lock()) Common::TraceExceptionOf([&] { call(*alive); });
    }

    mutable std::mutex mutex_;
    Callbacks callbacks_;
    Call signal_;
};

// Unregisters a callback when it is destroyed; may outlive whoever calls it.
template <class Callback>
class Registration {
public:
    Registration() = default;
    Registration(const std::shared_ptr<Registrator<Callback>>& registrator,
                 const std::weak_ptr<Callback>& callback)
        : registrator_(registrator), position_(registrator->Add(callback)) {}
    Registration(Registration&& other) noexcept { swap(other); }
    Registration& operator=(Registration other) noexcept {
        swap(other);
        return *this;
    }
    ~Registration() {
        if (const auto registrator = registrator_.lock()) registrator->Remove(position_);
    }

    void swap(Registration& other) noexcept {
        registrator_.swap(other.registrator_);
        std::swap(position_, other.position_);
    }

private:
    std::weak_ptr<Registrator<Callback>> registrator_;
    typename Registrator<Callback>::Position position_;
};

// Lets others register callbacks, and calls the operation of all of them on every notification.
//
//     CallbackHolder<CancelCallback, &CancelCallback::OnCancel> holder;
template <class Callback, auto Operation>
class CallbackHolder {
public:
    Registration<Callback> Register(const std::weak_ptr<Callback>& callback) {
        return Registration<Callback>(registrator_, callback);
    }

    template <class... Arguments>
    void NotifyAll(const Arguments&... arguments) const {
        registrator_->ForEach([&](Callback& callback) { (callback.*Operation)(arguments...); });
    }

private:
    const std::shared_ptr<Registrator<Callback>> registrator_ =
        std::make_shared<Registrator<Callback>>();
};

// Only the first notification counts, until Rearm. Whoever registers after it is called at once,
// with the same arguments.
template <class Callback, auto Operation>
class OnceSignallingCallbackHolder {
public:
    Registration<Callback> Register(const std::weak_ptr<Callback>& callback) {
        return Registration<Callback>(registrator_, callback);
    }

    // False when it was notified before.
    template <class... Arguments>
    bool NotifyAll(const Arguments&... arguments) const {
        return registrator_->Signal(
            [=](Callback& callback) { (callback.*Operation)(arguments...); });
    }

    bool IsSignalled() const { return registrator_->IsSignalled(); }
    void Rearm() { registrator_->Rearm(); }

private:
    const std::shared_ptr<Registrator<Callback>> registrator_ =
        std::make_shared<Registrator<Callback>>();
};

}  // namespace VizOdiziv
