#pragma once

#include <functional>
#include <list>
#include <memory>
#include <mutex>

#include "core/threads/thread.h"
#include "network/sockets/wake_up.h"

namespace Network {

// Calls a handler whenever its socket has something to read, or has failed. One thread serves them
// all, from the first socket on; handlers run one after another and may call this object. What they
// throw is traced.
class AsyncMultiplexer {
public:
    ~AsyncMultiplexer();  // waits for a handler at work, so it can't run in one

    // The descriptor must stay open until this object ends. Throws when no thread can be had.
    void AddSocket(int descriptor, std::function<void()> on_readable);

private:
    struct Entry {
        int Descriptor;
        std::function<void()> OnReadable;
    };

    void Run();
    void ServeReadySockets(std::unique_lock<std::mutex>& lock);

    const WakeUp wake_up_;
    std::mutex mutex_;
    std::list<Entry> entries_;
    bool ends_ = false;
    std::shared_ptr<Common::ThreadAccessor> thread_;
};

}  // namespace Network
