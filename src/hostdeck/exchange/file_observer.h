#pragma once

#include <sys/inotify.h>

#include <chrono>
#include <map>
#include <mutex>
#include <optional>

#include "core/file/posix_descriptor.h"
#include "hostdeck/exchange/request_list.h"

namespace VizOdiziv::Hostdeck {

// Watches the exchange folders, the machine's own or those of all its containers, and lists the
// requests that are moved into them.
class FileObserver {
public:
    // Throws when the kernel gives no more observers.
    explicit FileObserver(RequestList& requests);

    // Follows containers that came or went. It opens none of their folders, but lists them to be
    // watched, which some may have to be anew. One call at a time. Until it is known that there are
    // containers, the machine's own folder is served.
    void Update();

    // Lists what has come, or what comes first within the time.
    void WaitForRequests(int milliseconds);
    void WakeUp();  // ends that wait, and all others

    // For the workers of the root, since its file system may keep them for ever. True when the
    // folder is a new one, which has to be scanned: the kernel tells only of what comes.
    bool Watch(const std::string& root);
    void Forget(const std::string& root);

private:
    void RemoveWatch(const std::string& root);  // by who has the lock
    void HandleEvent(const inotify_event& event);

    const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
    std::optional<bool> has_containers_;
    RequestList& requests_;
    const Common::Descriptor events_;
    const Common::Descriptor wake_;
    std::mutex mutex_;
    std::map<int, std::string> roots_;  // by watch
};

}  // namespace VizOdiziv::Hostdeck
