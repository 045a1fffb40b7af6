#pragma once

#include <cstdint>
#include <memory>

#include "core/threads/thread_environment.h"

// The agent's service for work that runs alongside its callers. The order of the virtual functions
// is part of the interface.
namespace Async {

// Wants to know when its thread is about to block. The callbacks of a thread are a chain; one is
// active while its suspend level is not above 0.
class SynchronizationCallback {
public:
    virtual ~SynchronizationCallback() = default;
    virtual SynchronizationCallback* GetNext() = 0;
    virtual void SetNext(SynchronizationCallback* next) = 0;
    virtual bool OnSynchronization(uint64_t argument) = 0;  // true: no other has to be told

    int32_t suspend_level = 0;
    int32_t notification_count = 0;
};

// The chain of the calling thread, which owns none of its callbacks.
class SynchronizationCallbackStorage {
public:
    virtual ~SynchronizationCallbackStorage() = default;
    virtual SynchronizationCallback* GetTop() = 0;  // null: there is none
    virtual bool Push(SynchronizationCallback& callback) = 0;
    virtual SynchronizationCallback* Pop() = 0;  // what was on top, or null
    virtual void Notify(uint64_t argument) = 0;
};

class AsyncService {
public:
    virtual void GetThreadEnvironment(std::shared_ptr<ThreadEnvironment>* environment) = 0;
    virtual ThreadEnvironmentAccessor* GetThreadEnvironmentAccessor() = 0;
    virtual SynchronizationCallbackStorage* GetSynchronizationCallbackStorage() = 0;

protected:
    ~AsyncService() = default;  // belongs to the agent
};

}  // namespace Async

// Leaves the pointer alone where the agent has no such service.
extern "C" void GetAsyncService(Async::AsyncService** service);

// The agent stand-in has none by itself; this gives it one, which outlives its use, or takes it.
extern "C" void SetAsyncService(Async::AsyncService* service);
