#include "network/sockets/async_multiplexer.h"

#include <vector>

#include "core/common/tracing.h"
#include "core/threads/thread_pool.h"

namespace Network {

AsyncMultiplexer::~AsyncMultiplexer() {
    {
        const std::lock_guard lock(mutex_);
        ends_ = true;
    }
    wake_up_.Signal();
    if (thread_) thread_->Wait();
}

void AsyncMultiplexer::AddSocket(int descriptor, std::function<void()> on_readable) {
    const std::lock_guard lock(mutex_);
    if (!thread_) thread_ = Common::CreateThread([this] { Run(); });
    entries_.push_back({descriptor, std::move(on_readable)});
    wake_up_.Signal();
}

void AsyncMultiplexer::Run() {
    std::unique_lock lock(mutex_);
    while (!ends_) ServeReadySockets(lock);
}

void AsyncMultiplexer::ServeReadySockets(std::unique_lock<std::mutex>& lock) {
    std::vector<pollfd> polled{wake_up_.GetEntry()};
    for (const Entry& entry : entries_) polled.push_back({entry.Descriptor, POLLIN | POLLPRI, 0});

    lock.unlock();
    const bool has_events = poll(polled.data(), polled.size(), -1) > 0;
    lock.lock();
    if (!has_events) return;  // a signal has ended the wait
    wake_up_.Take();

    // Meanwhile others have at most added to the list.
    auto next = entries_.begin();
    for (size_t i = 1; i < polled.size() && !ends_; ++i) {
        const auto entry = next++;
        if (polled[i].revents & POLLNVAL) {
            entries_.erase(entry);
        } else if (polled[i].revents) {
            lock.unlock();
            Common::TraceExceptionOf(entry->OnReadable);
            lock.lock();
        }
    }
}

}  // namespace Network
