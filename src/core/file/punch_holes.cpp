/*
 * Keeps a sorted map of the dead ranges of a file, cuts it down and asks the file to make holes of
 * what is left. The map starts as one range over the whole file, less the holes that the file
 * reports. Exclude cuts live data out; Evaluate, which GetFreeableBytes and Apply run first, then
 * drops fragments that would free too little. The allocation is known for one window of the file
 * at a time, and Evaluate moves that window as it goes.
 */
#include "core/file/punch_holes.h"

#include <algorithm>

#include "core/common/tracing.h"
#include "core/file/posix_file.h"

namespace Common {
namespace {

int64_t RoundDown(int64_t value, int64_t unit) { return value - value % unit; }
int64_t RoundUp(int64_t value, int64_t unit) { return RoundDown(value + unit - 1, unit); }

}  // namespace

SparsePlanner::SparsePlanner(file_object& file, int64_t size, int64_t alignment, int64_t percent,
                             int64_t minimum)
    : file_(file),
      size_(size),
      alignment_(alignment),
      percent_(std::min<int64_t>(percent, 100)),
      minimum_(std::max<int64_t>(minimum, 1)) {
    if (size < 0 || alignment < 0) throw Error(Messages::InvalidUsage);
    if (file.HasError()) throw Error(Messages::CannotReadFile).AddReason(file.TakeError());
    AddIfLongEnough(0, size);
    if (!dead_.empty()) QueryAllocation(0);
}

bool SparsePlanner::Exclude(int64_t start, int64_t end) {
    if (start < 0 || start > end) throw Error(Messages::InvalidUsage);
    // Rounding would turn an empty range into a whole cluster: 5000 to 5000 would take out 4096 to
    // 8192.
    if (start == end || dead_.empty()) return !dead_.empty();

    start = std::min(start, size_);
    end = std::min(end, size_);
    if (alignment_ > 1) {
        // With an alignment of 8192, 20000 to 21000 grows to 8192 to 24576: down to 16384 and one
        // unit more, and up.
        start = std::max<int64_t>(0, RoundDown(start, alignment_) - alignment_);
        end = RoundUp(end, alignment_);
    }
    // A cluster with a single live byte has to stay, so both bounds are rounded outwards.
    Remove(RoundDown(start, cluster_size_), RoundUp(end, cluster_size_));
    is_evaluated_ = false;
    return !dead_.empty();
}

int64_t SparsePlanner::GetFreeableBytes(int64_t start, int64_t end) {
    Evaluate();
    return start < end ? CountDead(start, end) : 0;
}

void SparsePlanner::Apply() {
    Evaluate();
    Execute();
}

void SparsePlanner::Execute() {
    constexpr size_t kBatch = 1024;
    std::vector<FileRange> ranges;
    for (const auto& [start, end] : dead_)
        ranges.push_back({uint64_t(start), uint64_t(end - start)});

    for (size_t sent = 0; sent < ranges.size() && file_.IsOk(); sent += kBatch) {
        const size_t count = std::min(kBatch, ranges.size() - sent);
        ShlsIoctlRequest holes(&ranges[sent], static_cast<uint32_t>(count));
        file_.IOCTL(holes);
    }
    const Error error = file_.TakeError();
    if (!error) return;
    if (!error.FindByCode(Messages::NotSupported.code))
        throw Error(Messages::CannotWriteFile).AddReason(error);

    for (const FileRange& range : ranges) {
        SdatIoctlRequest hole(range.offset, range.length);
        file_.IOCTL(hole);
        if (file_.HasError()) throw Error(Messages::CannotWriteFile).AddReason(file_.TakeError());
    }
}

// Asks for the allocation from a fragment on and takes the holes out of the dead ranges.
void SparsePlanner::QueryAllocation(int64_t start) {
    AlciIoctlRequest answer(start);
    file_.IOCTL(answer);
    // Only the constructor asks while the fragment size is still 0. If the request is not
    // supported then, the planner goes on with clusters of 4096 bytes, and Evaluate has nothing to
    // do.
    const bool is_first = fragment_size_ == 0;
    if (file_.HasError()) {
        const Error error = Error(Messages::CannotReadFile).AddReason(file_.TakeError());
        if (!is_first || !error.FindByCode(Messages::NotSupported.code)) throw error;
        TraceCommonError(1, error);
        return;
    }

    // Later code divides by these sizes and indexes by fragment, so the answer has to be
    // consistent. From 0 to 100000 with fragments of 65536 there must be two sizes.
    const int64_t cluster = answer.cluster_size, fragment = answer.fragment_size;
    const bool fits = is_first ? cluster >= 1 && fragment >= cluster && fragment % cluster == 0
                               : cluster == cluster_size_ && fragment == fragment_size_;
    if (!fits || answer.position < start ||
        answer.sizes.size() != (uint64_t(answer.position - start) + fragment - 1) / fragment)
        throw Error(Messages::CannotReadFile);

    cluster_size_ = cluster;
    fragment_size_ = fragment;
    allocation_start_ = start;
    allocation_ = std::move(answer.sizes);
    // A fragment that was looked at in part counts as allocated.
    if (answer.position < size_ && answer.position % fragment != 0) allocation_.back() = fragment;

    for (const uint64_t allocated : allocation_) {
        if (allocated == 0) Remove(start, start + fragment);
        start += fragment;
    }
}

bool SparsePlanner::IsAllocationKnown(int64_t fragment) const {
    return fragment >= allocation_start_ &&
           uint64_t(fragment - allocation_start_) / fragment_size_ < allocation_.size();
}

// Takes the fragments that are not worth it out of the dead ranges. Those that are dead as a whole
// always are, so only the ends of the ranges are looked at.
void SparsePlanner::Evaluate() {
    if (is_evaluated_ || fragment_size_ == 0) return;
    int64_t position = 0;
    // Looked up anew each time, since Remove and QueryAllocation erase entries of the map.
    for (auto range = FindFrom(0); range != dead_.end(); range = FindFrom(position)) {
        position = std::max(position, range->first);
        const int64_t fragment = RoundDown(position, fragment_size_);
        // From 0 to 200000 with fragments of 65536 this jumps to 196608, and only the last 3392
        // bytes are judged.
        if (position == fragment && range->second - fragment >= fragment_size_) {
            position = RoundDown(range->second, fragment_size_);
            continue;
        }
        if (!IsAllocationKnown(fragment)) {
            QueryAllocation(fragment);
            if (allocation_.empty()) break;  // the file tells no more: the rest is worth it
            continue;
        }
        const int64_t end = std::min(fragment + fragment_size_, size_);
        if (!IsWorthFreeing(fragment, end)) Remove(fragment, end);
        position = end;
    }
    is_evaluated_ = true;
}

bool SparsePlanner::IsWorthFreeing(int64_t start, int64_t end) const {
    const int64_t length = end - start;
    const int64_t dead = CountDead(start, end);
    const uint64_t allocated = allocation_[(start - allocation_start_) / fragment_size_];
    // Dead bytes may lie where nothing is allocated, so the worst case is taken. Of 65536 bytes
    // with 40960 allocated, 24576 are a hole; 28672 dead bytes then count as 4096 freed, which is
    // below 10 percent (6553).
    const int64_t hole = length - std::min<uint64_t>(allocated, length);
    return dead == length || dead - hole >= length * percent_ / 100;
}

// The first dead range that ends after a position.
SparsePlanner::Ranges::const_iterator SparsePlanner::FindFrom(int64_t position) const {
    // This is the first range that starts after the position; the one before it may still reach
    // past it.
    const auto next = dead_.upper_bound(position);
    if (next == dead_.begin()) return next;
    const auto previous = std::prev(next);
    return previous->second > position ? previous : next;
}

int64_t SparsePlanner::CountDead(int64_t start, int64_t end) const {
    int64_t count = 0;
    for (auto range = FindFrom(start); range != dead_.end() && range->first < end; ++range)
        count += std::min(range->second, end) - std::max(range->first, start);
    return count;
}

void SparsePlanner::Remove(int64_t start, int64_t end) {
    for (auto range = FindFrom(start); range != dead_.end() && range->first < end;) {
        const auto [range_start, range_end] = *range;
        // Erased first, because what is left in front has the same key, and emplace does not
        // replace an entry.
        range = dead_.erase(range);
        AddIfLongEnough(range_start, start);
        AddIfLongEnough(end, range_end);
    }
}

// A remainder below the minimum is dropped for good. As the minimum is at least 1, the empty and
// reversed ranges that Remove passes, where nothing is left on a side, do not get in.
void SparsePlanner::AddIfLongEnough(int64_t start, int64_t end) {
    if (end - start >= minimum_) dead_.emplace(start, end);
}

}  // namespace Common
