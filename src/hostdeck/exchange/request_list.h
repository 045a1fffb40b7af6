#pragma once

#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <stop_token>
#include <string>

namespace VizOdiziv::Hostdeck {

// Who waits for whom. Each root has workers of its own, so that no customer waits for another,
// however many requests he sends and however long they take. Among the requests of one root it
// depends on what they need. What that is shows only when a request is read: all begin as quick
// ones, and a worker that finds another kind puts the request back, to wait without him. Of those
// that could go, the kind that stands first here goes first.
enum class RequestKind {
    Quick,  // neither server nor mount: carried out at once, whatever the others do
    Mount,  // mounts or unmounts: one after the other, each as one of the slow ones
    Slow,   // asks the server or reads a backup: two of a container at once, five of the machine
    Watch,  // no request, but the folder itself, which may have been replaced
    Scan,   // the same, when it has requests that were not listed
};

// What is to be done for an exchange folder, by its root and the name of the request's file.
struct Request {
    std::string root;  // none for the list of all folders
    std::string name;  // for the folder itself, "/" to watch it and "" to scan it
    RequestKind kind = RequestKind::Quick;
};

// The requests that wait for a worker. Any thread may call it.
class RequestList {
public:
    static constexpr size_t kCapacity = 10'000;  // of each root

    // Each name waits once. One that is at work is looked at again afterwards: there may be a new
    // request. A root whose list is full forgets the request and is scanned later.
    void Add(const Request& request);

    // The next request that may be carried out now, root by root; nothing when there is none. It
    // is given back to Finish with the kind that it turned out to be. If that is another one, it
    // waits again.
    std::optional<Request> Take();
    bool HasNext();  // whether Take gives one
    void Finish(const Request& request, RequestKind kind);

    // Drops all that waits there. For who is at work there.
    void Forget(const std::string& root);

    void Close() { closed_.request_stop(); }  // from now on Take gives nothing
    std::stop_token GetStopToken() const { return closed_.get_token(); }

private:
    struct AtWork {
        RequestKind kind;
        std::optional<RequestKind> next;  // it has come again
    };
    struct Folder {
        std::map<RequestKind, std::deque<std::string>> waiting;
        std::set<std::string> waiting_names;  // of all kinds
        std::map<std::string, AtWork> at_work;
    };

    std::optional<Request> FindNext() const;
    static void Append(Folder& folder, const std::string& name, RequestKind kind);
    static bool HasWorker(const std::string& root, const Folder& folder, RequestKind kind);

    std::stop_source closed_;
    std::mutex mutex_;
    std::map<std::string, Folder> folders_;  // those with requests
    std::string last_root_;                  // whose turn it was
};

}  // namespace VizOdiziv::Hostdeck
