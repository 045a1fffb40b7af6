#include "core/file/posix_notification.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

#include "core/common/safe_assert.h"
#include "core/common/tracing.h"
#include "core/threads/thread.h"

namespace Common {

// The thread and what it shares with all watches, whose state the mutex guards too. Never
// destroyed, since directories may outlive the static objects.
struct posix_notification::Watcher {
    bool Start();
    void Stop();
    void Activate(posix_notification& watch);
    void Run();
    void Report(posix_notification& watch, std::unique_lock<std::mutex>& lock);

    std::mutex mutex;
    std::condition_variable wake;
    std::unique_ptr<Thread> thread;
    std::list<posix_notification*> active;  // the first is looked at next
    posix_notification* looked_at = nullptr;
    bool stops = false;
};

posix_notification::Watcher& posix_notification::GetWatcher() {
    static Watcher& watcher = *new Watcher;
    // The thread must end before the module's code goes.
    static const struct Guard {
        ~Guard() { watcher.Stop(); }
    } guard;
    return watcher;
}

bool posix_notification::Watcher::Start() {
    if (thread) return true;
    const auto run = [](void* watcher) {
        static_cast<Watcher*>(watcher)->Run();
        return uint32_t{0};
    };
    auto started = std::make_unique<Thread>(run, this);
    if (started->GetHandle() == 0) return false;
    thread = std::move(started);
    return true;
}

void posix_notification::Watcher::Stop() {
    std::unique_lock lock(mutex);
    if (!thread) return;
    SAFE_ASSERT(active.empty());
    stops = true;
    wake.notify_one();
    lock.unlock();
    thread->Wait(1000);  // one that a dead share keeps is left behind, and ends with the process
}

void posix_notification::Watcher::Activate(posix_notification& watch) {
    if (std::ranges::find(active, &watch) != active.end()) return;
    active.push_back(&watch);
    if (active.size() == 1) wake.notify_one();
}

void posix_notification::Watcher::Run() {
    using namespace std::chrono_literals;
    std::unique_lock lock(mutex);
    while (!stops) {
        if (active.empty()) {
            wake.wait(lock);
            continue;
        }
        active.splice(active.end(), active, active.begin());
        looked_at = active.back();
        const std::string path = looked_at->path_;
        lock.unlock();  // a dead share may not answer for long
        struct stat status;
        const bool exists = stat(path.c_str(), &status) == 0;
        const Time time = exists ? Time(status.st_mtim.tv_sec, status.st_mtim.tv_nsec) : kMissing;
        lock.lock();
        if (stops) return;
        if (posix_notification* const watch = std::exchange(looked_at, nullptr)) {
            const auto seen = std::exchange(watch->seen_, time);
            if (seen && seen != time) Report(*watch, lock);
        }

        if (!stops && !active.empty())
            wake.wait_for(lock, std::max<std::chrono::milliseconds>(100ms, 1000ms / active.size()));
    }
}

// The watch may end while its sink is called.
void posix_notification::Watcher::Report(posix_notification& watch,
                                         std::unique_lock<std::mutex>& lock) {
    active.remove(&watch);
    std::shared_ptr<NotificationSink> sink = watch.sink_;
    std::shared_ptr<i_dir> directory = watch.directory_;
    lock.unlock();
    TraceExceptionOf([&] { sink->OnChange(*directory); }, 4);
    sink.reset();
    directory.reset();
    lock.lock();
}

posix_notification::posix_notification(std::string path, std::shared_ptr<i_dir> directory)
    : path_(std::move(path)), directory_(std::move(directory)) {}

posix_notification::~posix_notification() {
    Watcher& watcher = GetWatcher();
    const std::lock_guard lock(watcher.mutex);
    watcher.active.remove(this);
    if (watcher.looked_at == this) watcher.looked_at = nullptr;
}

Error posix_notification::Enable(std::shared_ptr<NotificationSink> sink) {
    Watcher& watcher = GetWatcher();
    const std::lock_guard lock(watcher.mutex);
    sink_.swap(sink);  // the earlier one goes when the mutex is free
    if (!watcher.Start()) return Error(Messages::CannotOpenFile);
    watcher.Activate(*this);
    return {};
}

void posix_notification::Rearm() {
    Watcher& watcher = GetWatcher();
    const std::lock_guard lock(watcher.mutex);
    watcher.Activate(*this);
}

}  // namespace Common
