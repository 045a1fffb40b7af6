/*
 * Runs one thread that sleeps until the earliest deadline of the registered sessions and then has
 * those that are due send a keep-alive. Register and Unregister change the shared map under its
 * mutex, and the thread works out the next deadline anew after each wake-up. The result of a send
 * isn't used here: a failed one ends the session in SessionState.
 */
#include "network/session_keep_alive.h"

#include <condition_variable>
#include <map>
#include <mutex>
#include <vector>

#include "core/threads/thread_pool.h"

namespace Network {
namespace {

using std::chrono::steady_clock;

// Shared with the thread, on which the last reference to the aborter may go.
struct Sessions {
    struct Entry {
        std::weak_ptr<Session> Watched;
        std::chrono::milliseconds Interval;
        steady_clock::time_point Deadline;
    };

    std::mutex Mutex;
    std::condition_variable Changed;
    std::map<const Session*, Entry> Entries;
    bool IsStopping = false;
};

// Waits for the next deadline, or until something changes. Gives the sessions that are due.
std::vector<std::weak_ptr<Session>> WaitForDeadline(Sessions& sessions,
                                                    std::unique_lock<std::mutex>& lock) {
    auto next = steady_clock::time_point::max();
    for (const auto& [session, entry] : sessions.Entries) next = std::min(next, entry.Deadline);
    if (next == steady_clock::time_point::max())
        sessions.Changed.wait(lock);
    else
        sessions.Changed.wait_until(lock, next);

    std::vector<std::weak_ptr<Session>> due;
    const auto now = steady_clock::now();
    for (auto& [session, entry] : sessions.Entries) {
        if (entry.Deadline > now) continue;
        due.push_back(entry.Watched);
        // Moves on in whole intervals to the first deadline after now, so missed ones aren't made
        // up for. With an interval of 10 s, a deadline at 100 s and now at 125 s, 25 / 10 + 1 = 3
        // intervals give 130 s. Register keeps out zero, by which this would divide.
        entry.Deadline += ((now - entry.Deadline) / entry.Interval + 1) * entry.Interval;
    }
    return due;
}

void Watch(Sessions& sessions) {
    std::unique_lock lock(sessions.Mutex);
    while (!sessions.IsStopping) {
        const auto due = WaitForDeadline(sessions, lock);
        lock.unlock();
        // Without the mutex: the reference taken here may become the session's last, and its
        // destructor calls Unregister, which locks the same mutex.
        for (const auto& watched : due)
            if (const auto session = watched.lock()) session->SendKeepAlive();
        lock.lock();
    }
}

class DeadSessionAborter final : public SessionChecker {
public:
    ~DeadSessionAborter() override {
        {
            const std::lock_guard lock(sessions_->Mutex);
            sessions_->IsStopping = true;
        }
        sessions_->Changed.notify_all();
        Common::WaitUnlessCurrent(thread_);
    }

    void Register(std::weak_ptr<Session> session, std::chrono::milliseconds interval) override {
        // Declared before the lock and so released after it, as this too may be the last
        // reference.
        const auto key = session.lock();
        if (!key || interval.count() <= 0) return;
        const std::lock_guard lock(sessions_->Mutex);
        sessions_->Entries[key.get()] = {session, interval, steady_clock::now() + interval};
        sessions_->Changed.notify_all();
    }

    void Unregister(const Session* session) override {
        const std::lock_guard lock(sessions_->Mutex);
        sessions_->Entries.erase(session);
    }

private:
    // Has to stand before thread_, whose initializer copies it.
    const std::shared_ptr<Sessions> sessions_ = std::make_shared<Sessions>();
    const std::shared_ptr<Common::ThreadAccessor> thread_ =
        Common::CreateThread([sessions = sessions_] { Watch(*sessions); });
};

}  // namespace

std::shared_ptr<SessionChecker> CreateDeadSessionAborter() {
    return std::make_shared<DeadSessionAborter>();
}

}  // namespace Network
