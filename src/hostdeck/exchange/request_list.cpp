#include "hostdeck/exchange/request_list.h"

#include <utility>

namespace VizOdiziv::Hostdeck {
namespace {

size_t GetWorkers(const std::string& root) { return root == "/" ? 5 : 2; }

}  // namespace

void RequestList::Add(const std::string& root, const std::string& name) {
    const std::lock_guard lock(mutex_);
    Folder& folder = folders_[root];
    if (const auto busy = folder.at_work.find(name); busy != folder.at_work.end())
        busy->second = true;
    else if (folder.waiting.size() >= kCapacity)
        folder.has_forgotten = true;
    else if (folder.waiting_names.insert(name).second)
        folder.waiting.push_back(name);
}

std::optional<Request> RequestList::Take() {
    const std::lock_guard lock(mutex_);
    if (is_closed_) return std::nullopt;
    auto next = folders_.upper_bound(last_root_);
    for (size_t left = folders_.size(); left > 0; --left, ++next) {
        if (next == folders_.end()) next = folders_.begin();
        auto& [root, folder] = *next;
        if (folder.waiting.empty() || folder.at_work.size() >= GetWorkers(root)) continue;
        Request request{root, std::move(folder.waiting.front())};
        folder.waiting.pop_front();
        folder.waiting_names.erase(request.name);
        folder.at_work.emplace(request.name, false);
        last_root_ = root;
        return request;
    }
    return std::nullopt;
}

void RequestList::Finish(const Request& request) {
    const std::lock_guard lock(mutex_);
    Folder& folder = folders_[request.root];
    const auto done = folder.at_work.extract(request.name);
    if (done.mapped() && folder.waiting_names.insert(request.name).second)
        folder.waiting.push_back(request.name);
    if (folder.waiting.empty() && folder.at_work.empty() && !folder.has_forgotten)
        folders_.erase(request.root);
}

std::optional<std::string> RequestList::TakeRootToScan() {
    const std::lock_guard lock(mutex_);
    for (auto& [root, folder] : folders_)
        if (folder.waiting.empty() && std::exchange(folder.has_forgotten, false)) return root;
    return std::nullopt;
}

void RequestList::Close() {
    const std::lock_guard lock(mutex_);
    is_closed_ = true;
}

}  // namespace VizOdiziv::Hostdeck
