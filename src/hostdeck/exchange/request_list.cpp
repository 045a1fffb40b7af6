/*
 * Keeps the waiting requests of each root and decides which may go next. Add puts a name into the
 * queue of its kind, Take moves it to those at work, and Finish removes it there or lets it wait
 * again. All of them share one mutex, which the private helpers expect to be held.
 */
#include "hostdeck/exchange/request_list.h"

#include <algorithm>

namespace VizOdiziv::Hostdeck {

void RequestList::Add(const Request& request) {
    const std::lock_guard lock(mutex_);
    Folder& folder = folders_[request.root];
    // Only the latest kind is kept, so however often it comes meanwhile, it waits just once more.
    if (const auto busy = folder.at_work.find(request.name); busy != folder.at_work.end())
        busy->second.next = request.kind;
    else
        Append(folder, request.name, request.kind);
}

// With 10,000 names waiting, the next is dropped for a scan, whose empty name is let in even then,
// so the recursion ends there. A name that waits already keeps its place and kind.
void RequestList::Append(Folder& folder, const std::string& name, RequestKind kind) {
    if (!name.empty() && folder.waiting_names.size() >= kCapacity)
        Append(folder, "", RequestKind::Scan);
    else if (folder.waiting_names.insert(name).second)
        folder.waiting[kind].push_back(name);
}

std::optional<Request> RequestList::Take() {
    const std::lock_guard lock(mutex_);
    const std::optional<Request> next = FindNext();
    if (!next) return next;
    Folder& folder = folders_[next->root];
    folder.waiting[next->kind].pop_front();
    folder.waiting_names.erase(next->name);
    folder.at_work[next->name] = {next->kind, {}};
    last_root_ = next->root;
    return next;
}

bool RequestList::HasNext() {
    const std::lock_guard lock(mutex_);
    return FindNext().has_value();
}

std::optional<Request> RequestList::FindNext() const {
    if (closed_.stop_requested()) return std::nullopt;
    // Starts behind the root served last and goes round, so that one comes last: after "/a", the
    // roots "/", "/a", "/b" are tried as "/b", "/", "/a". It need not be listed any more.
    auto next = folders_.upper_bound(last_root_);
    for (size_t left = folders_.size(); left > 0; --left, ++next) {
        if (next == folders_.end()) next = folders_.begin();
        const auto& [root, folder] = *next;
        for (const auto& [kind, names] : folder.waiting)
            if (!names.empty() && HasWorker(root, folder, kind))
                return Request{root, names.front(), kind};
    }
    return std::nullopt;
}

bool RequestList::HasWorker(const std::string& root, const Folder& folder, RequestKind kind) {
    using enum RequestKind;
    const auto count = [&](RequestKind counted) {
        return std::ranges::count(folder.at_work, counted,
                                  [](const auto& entry) { return entry.second.kind; });
    };
    const int workers = root == "/" ? 5 : 2;
    switch (kind) {
        case Quick:
            return count(Quick) < workers;
        case Slow:
            // Mounts take a place among the slow ones: in a container, one of each leaves no room
            // for another slow one.
            return count(Slow) + count(Mount) < workers;
        case Mount:
            return count(Mount) == 0 && count(Slow) < workers;
        case Watch:
            return true;
        default:  // with room for what a scan finds, or it would be in vain
            return folder.waiting_names.size() <= kCapacity / 2 && !folder.at_work.contains("");
    }
}

void RequestList::Finish(const Request& request, RequestKind kind) {
    const std::lock_guard lock(mutex_);
    Folder& folder = folders_[request.root];
    // The name must be at work, from a Take that wasn't finished yet.
    const AtWork done = folder.at_work.extract(request.name).mapped();
    if (kind != request.kind)
        Append(folder, request.name, kind);
    else if (done.next)
        Append(folder, request.name, *done.next);
    // Last, since it ends the life of the folder referred to above.
    if (folder.waiting_names.empty() && folder.at_work.empty()) folders_.erase(request.root);
}

void RequestList::Forget(const std::string& root) {
    const std::lock_guard lock(mutex_);
    Folder& folder = folders_[root];
    // Those at work stay, as Finish still looks for them.
    folder.waiting.clear();
    folder.waiting_names.clear();
}

}  // namespace VizOdiziv::Hostdeck
