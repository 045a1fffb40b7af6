#pragma once

#include <memory>

#include "core/threads/mutex.h"

namespace VizOdiziv {

// The base of wrappers through which several threads use an object. Every call on the object holds
// a mutex, and so does its release. Wrappers of objects that belong together share the mutex.
//
//     class ThreadSafeOutputStream final : public OutputStream, ThreadSafeBase<OutputStream> {
//     public:
//         using ThreadSafeBase::ThreadSafeBase;
//         void Close() override { GetGuard()->Close(); }
//     };
template <class Object>
class ThreadSafeBase {
public:
    // Without a mutex nothing is locked.
    ThreadSafeBase(std::shared_ptr<Object> object, std::shared_ptr<Common::Mutex> mutex)
        : mutex_(std::move(mutex)), object_(std::move(object)) {}
    ThreadSafeBase(const ThreadSafeBase&) = delete;
    ThreadSafeBase& operator=(const ThreadSafeBase&) = delete;

protected:
    ~ThreadSafeBase() {
        const Common::MutexGuard guard(mutex_.get());
        object_.reset();
    }

    // The object, locked until the end of the expression.
    auto GetGuard() const { return Guard(*this); }

    const std::shared_ptr<Common::Mutex> mutex_;  // for the wrappers of what the object gives

private:
    class Guard {
    public:
        explicit Guard(const ThreadSafeBase& base)
            : lock_(base.mutex_.get()), object_(*base.object_) {}
        Object* operator->() const { return &object_; }

    private:
        const Common::MutexGuard lock_;
        Object& object_;
    };

    std::shared_ptr<Object> object_;
};

}  // namespace VizOdiziv
