#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>

namespace VizOdiziv::Hostdeck {

// A request that waits in an exchange folder, by the folder's root and its own name.
struct Request {
    std::string root;
    std::string name;
};

// The requests that wait for a worker. Roots take turns, and a container has at most two at work,
// so that none keeps the others waiting, however many it sends. Any thread may call it.
class RequestList {
public:
    static constexpr size_t kCapacity = 10'000;  // of each root

    // Each name waits once. One that is at work is looked at again afterwards: there may be a new
    // request. A root whose list is full forgets the request until it is scanned.
    void Add(const std::string& root, const std::string& name);

    // The next request whose turn it is, which Finish gives back; nothing when there is none.
    std::optional<Request> Take();
    void Finish(const Request& request);

    // A root that has forgotten requests and has none waiting any more; each is named once.
    std::optional<std::string> TakeRootToScan();

    void Close();  // from now on Take gives nothing

private:
    struct Folder {
        std::deque<std::string> waiting;
        std::set<std::string> waiting_names;
        std::map<std::string, bool> at_work;  // true: look again
        bool has_forgotten = false;
    };

    std::mutex mutex_;
    std::map<std::string, Folder> folders_;  // those with requests
    std::string last_root_;                  // whose turn it was
    bool is_closed_ = false;
};

}  // namespace VizOdiziv::Hostdeck
