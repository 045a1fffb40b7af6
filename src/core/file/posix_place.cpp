#include "core/file/posix_place.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <mutex>
#include <ranges>
#include <vector>

namespace Common {
namespace {

struct Step {
    const PosixPlace* place;
    size_t depth;
    std::shared_ptr<const Descriptor> directory;
};

bool IsRemoved(const Descriptor& directory) {
    struct stat status;
    return fstat(directory.Get(), &status) != 0 || status.st_nlink == 0;
}

// Gives up a directory where the gap that it leaves is small for its distance from the last one. So
// the gaps widen with the distance, and a walk back up the tree enters each directory anew only a
// few times, however deep it is.
void ThinOut(std::vector<Step>& steps) {
    const auto weigh = [&](size_t i) {
        const double gap = steps[i + 1].depth - steps[i - 1].depth;
        return gap / (steps.back().depth - steps[i].depth);
    };
    const auto inner = std::views::iota(size_t{1}, steps.size() - 1);
    steps.erase(steps.begin() + *std::ranges::min_element(inner, {}, weigh));
}

// All places below share the start of a path that is too long.
std::shared_ptr<const std::string> ExtendShownPath(const std::shared_ptr<const std::string>& path,
                                                   const std::string& name) {
    if (path->size() >= PATH_MAX) return path;
    return std::make_shared<const std::string>(JoinPosixPath(*path, name).substr(0, PATH_MAX));
}

}  // namespace

// The directories that are held, each below the one before; the first is the start of the walk.
struct PosixPlace::Way {
    static constexpr size_t kMostHeld = 32;

    std::mutex mutex;
    std::vector<Step> steps;
};

PosixPlace::PosixPlace(std::string path)
    : name_(std::move(path)),
      shown_path_(std::make_shared<const std::string>(name_)),
      follows_link_(true),
      depth_(0) {}

PosixPlace::PosixPlace(std::shared_ptr<PosixPlace> parent, std::string name, bool follows_link)
    : parent_(BeginWalk(std::move(parent))),
      name_(std::move(name)),
      shown_path_(ExtendShownPath(parent_->shown_path_, name_)),
      follows_link_(follows_link),
      depth_(parent_->depth_ + 1),
      way_(parent_->way_) {}

std::shared_ptr<PosixPlace> PosixPlace::BeginWalk(std::shared_ptr<PosixPlace> place,
                                                  int descriptor) {
    if (!place->IsPath()) return place;
    auto start = std::make_shared<PosixPlace>(place->name_);
    start->way_ = std::make_shared<Way>();
    if (descriptor >= 0) {
        Descriptor own(fcntl(descriptor, F_DUPFD_CLOEXEC, 0));
        start->way_->steps = {{start.get(), 0, std::make_shared<const Descriptor>(std::move(own))}};
    }
    return start;
}

PosixPlace::~PosixPlace() {
    if (IsPath()) return;
    {
        // No place below is left that could have a later step.
        const std::lock_guard lock(way_->mutex);
        auto& steps = way_->steps;
        if (!steps.empty() && steps.back().place == this) steps.pop_back();
    }
    // One by one: if each destroyed the next, a deep tree would overrun the stack.
    for (auto next = std::move(parent_); next.use_count() == 1;) next = std::move(next->parent_);
}

std::shared_ptr<const Descriptor> PosixPlace::Enter() const {
    const std::lock_guard lock(way_->mutex);
    auto& steps = way_->steps;
    const auto held = std::ranges::lower_bound(steps, depth_, {}, &Step::depth);
    if (held != steps.end() && held->place == this && !IsRemoved(*held->directory))
        return held->directory;

    std::vector<const PosixPlace*> ahead;
    for (const PosixPlace* place = this; place; place = place->parent_.get()) {
        while (!steps.empty() && steps.back().depth > place->depth_) steps.pop_back();
        if (!steps.empty() && steps.back().place == place) {
            if (!IsRemoved(*steps.back().directory)) break;
            steps.pop_back();  // another may have its name by now
        }
        ahead.push_back(place);
    }
    for (const PosixPlace* place : ahead | std::views::reverse) {
        const int from = steps.empty() ? AT_FDCWD : steps.back().directory->Get();
        const int flags =
            O_PATH | O_DIRECTORY | O_CLOEXEC | (place->follows_link_ ? 0 : O_NOFOLLOW);
        Descriptor next(openat(from, place->name_.c_str(), flags));
        if (!next) {
            // In the place of what was a directory there is something else, or a link.
            if (errno == ENOTDIR && place->parent_) errno = ENOENT;
            return nullptr;
        }
        steps.push_back(
            {place, place->depth_, std::make_shared<const Descriptor>(std::move(next))});
        if (steps.size() > Way::kMostHeld) ThinOut(steps);
    }
    return steps.back().directory;
}

std::string PosixPlace::GetPath() const {
    if (shown_path_->size() < PATH_MAX) return *shown_path_;
    std::vector<const PosixPlace*> places;
    for (const PosixPlace* place = this; place; place = place->parent_.get())
        places.push_back(place);
    std::string path = places.back()->name_;
    places.pop_back();
    for (const PosixPlace* place : places | std::views::reverse)
        path = JoinPosixPath(std::move(path), place->name_);
    return path;
}

std::string PosixEntry::GetShownPath() const {
    return directory ? JoinPosixPath(directory->GetShownPath(), name) : name;
}

std::string JoinPosixPath(std::string directory, const std::string& name) {
    if (!directory.ends_with('/')) directory += '/';
    return std::move(directory += name);
}

}  // namespace Common
