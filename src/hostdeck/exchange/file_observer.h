#pragma once

#include <sys/inotify.h>

#include <map>

#include "core/file/posix_descriptor.h"
#include "hostdeck/exchange/request_list.h"

namespace VizOdiziv::Hostdeck {

// Watches the exchange folders, the machine's own or those of all its containers, and lists the
// requests that are moved into them. One thread uses it. A folder that fails is traced, and the
// others go on.
class FileObserver {
public:
    // Throws when the kernel gives no more observers.
    FileObserver(bool has_containers, RequestList& requests);

    // Follows containers that came or went, and folders that were replaced. New ones are to be
    // scanned: the kernel tells only of what comes.
    void Update();

    int GetDescriptor() const { return events_.Get(); }  // readable when something has come
    void ReadEvents();

private:
    void Watch(const std::string& root);
    void Forget(const std::string& root);
    void HandleEvent(const inotify_event& event);

    const bool has_containers_;
    RequestList& requests_;
    const Common::Descriptor events_;
    std::map<std::string, int> watches_;  // by root
    std::map<int, std::string> roots_;    // by watch
};

}  // namespace VizOdiziv::Hostdeck
