/*
 * Turns files that are moved into the exchange folders into entries of a RequestList, by inotify.
 * Update compares the machine's roots with the watched ones, drops those that are gone and queues
 * a Watch entry for each of the others; Watch then sets or renews the kernel's watch.
 * WaitForRequests sleeps until there are events and hands them to HandleEvent. They share roots_,
 * from watch number to root, under mutex_.
 */
#include "hostdeck/exchange/file_observer.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <set>

#include "core/common/error_record.h"
#include "core/common/tracing.h"
#include "hostdeck/containers.h"
#include "hostdeck/exchange/exchange_folder.h"
#include "hostdeck/exchange/messages.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::TraceTextAtLevel2;

// events_ must not block: WaitForRequests reads it even when poll ended by the timeout or by
// wake_.
FileObserver::FileObserver(RequestList& requests)
    : requests_(requests),
      events_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)),
      wake_(eventfd(0, EFD_CLOEXEC)) {
    if (!events_ || !wake_) throw Common::AddPosixError(Error(Messages::ObserverFailed), errno);
}

void FileObserver::Update() {
    // Tests whether there is an answer, not what it is: a known false isn't asked again. An
    // unknown is asked at each Update during kLongestBoot and counts as no containers.
    if (!has_containers_ && std::chrono::steady_clock::now() < start_ + kLongestBoot) {
        has_containers_ = IsParallelsServer();
        Common::TraceTextAtLevel1(has_containers_.value_or(false) ? u"Hostdeck: It is a pcs"
                                                                  : u"Hostdeck: Pcs not found");
    }
    std::set<std::string> roots{"/"};
    if (has_containers_.value_or(false)) {
        auto listed = ListContainerRoots();
        // The watches stay as they are. An empty set instead would remove them all.
        if (!listed) return;
        roots = std::move(*listed);
    }
    {
        const std::lock_guard lock(mutex_);
        // Goes through a copy, because RemoveWatch erases from roots_.
        for (const auto& [watch, root] : std::map(roots_))
            if (!roots.contains(root)) RemoveWatch(root);
    }
    // Watched roots are queued too, since their folder may have been replaced by a new one.
    for (const std::string& root : roots) requests_.Add({root, "/", RequestKind::Watch});
}

bool FileObserver::Watch(const std::string& root) {
    int watch = -1;
    try {
        const Common::Descriptor folder = OpenFolder(root, kExchangeInFolder);
        // Where there is a watch already, a mask that replaced its own would lose what comes now.
        watch = inotify_add_watch(events_.Get(), PathOf(folder).c_str(), IN_MOVED_TO | IN_MASK_ADD);
    } catch (const Error& error) {
        const Error cause = error.FindByCode(Common::kPosixErrorCode);
        if (root == "/" || cause.GetNumberParameter("code") != ENOENT) throw;
        Forget(root);  // a container without a panel
        return false;
    }
    if (watch < 0) throw Common::AddPosixError(Error(Messages::CannotWatchFolder, root), errno);
    // The kernel gives the same number for the same folder; another one means that it was replaced.
    const std::lock_guard lock(mutex_);
    // If the folder had watch 3 and a new one in its place gets 4, 3 is removed and 4 entered.
    // Until then HandleEvent drops the events of 4, so files moved in earlier are found only by
    // listing the folder.
    if (const auto known = roots_.find(watch); known != roots_.end() && known->second == root)
        return false;
    RemoveWatch(root);
    roots_[watch] = root;
    TraceTextAtLevel2(u"FileObserver::AppendFolder: folder '{0}' successfully added", root);
    return true;
}

void FileObserver::Forget(const std::string& root) {
    const std::lock_guard lock(mutex_);
    RemoveWatch(root);
}

// Callers hold mutex_. The kernel may have ended the watch itself, so the result of
// inotify_rm_watch doesn't matter.
void FileObserver::RemoveWatch(const std::string& root) {
    const auto known = std::ranges::find(roots_, root, &std::pair<const int, std::string>::second);
    if (known == roots_.end()) return;
    inotify_rm_watch(events_.Get(), known->first);
    roots_.erase(known);
    TraceTextAtLevel2(u"FileObserver::RemoveFolder: folder '{0}' successfully removed", root);
}

// Nothing here reads wake_ back, so later waits end at once as well.
void FileObserver::WakeUp() { eventfd_write(wake_.Get(), 1); }

void FileObserver::WaitForRequests(int milliseconds) {
    pollfd sources[] = {{events_.Get(), POLLIN, 0}, {wake_.Get(), POLLIN, 0}};
    if (poll(sources, std::size(sources), milliseconds) < 0 && errno != EINTR)
        throw Common::AddPosixError(Error(Messages::ObserverFailed), errno);
    alignas(inotify_event) char buffer[32768];
    const ssize_t size = read(events_.Get(), buffer, sizeof buffer);
    // Without events `size` is -1 and the loop is skipped. Records differ in length: a header of
    // 16 bytes with a name field of 16 puts the next one 32 bytes on.
    for (ssize_t position = 0; position < size;) {
        const auto& event = reinterpret_cast<const inotify_event&>(buffer[position]);
        HandleEvent(event);
        position += sizeof event + event.len;
    }
}

void FileObserver::HandleEvent(const inotify_event& event) {
    const std::lock_guard lock(mutex_);
    // The kernel doesn't tell whose events were lost, so each root is scanned. This event has the
    // watch number -1, which isn't in roots_, and ends at the check below.
    if (event.mask & IN_Q_OVERFLOW)  // events were lost
        for (const auto& [watch, root] : roots_) requests_.Add({root, "", RequestKind::Scan});
    const auto root = roots_.find(event.wd);
    if (root == roots_.end()) return;  // of a folder that is watched no more
    // The name is copied because RemoveWatch erases the entry that holds it and still traces it
    // afterwards.
    if (event.mask & (IN_UNMOUNT | IN_IGNORED)) return RemoveWatch(std::string(root->second));
    if (event.mask & IN_MOVED_TO && !(event.mask & IN_ISDIR) && event.len > 0)
        requests_.Add({root->second, event.name});
}

}  // namespace VizOdiziv::Hostdeck
