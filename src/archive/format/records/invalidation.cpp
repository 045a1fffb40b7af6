/*
 * Answers whether an item still counts and how many parts of an attribute do, from three layers.
 * OutputInvalidateSupp holds what is declared now, behind a mutex; InputSessionInvalidateSupp adds
 * the stored lists, which do not change; InputInvalidateSupp asks the output first and then the
 * session. Newer declarations thus win over older ones, and changes go to the output alone.
 */
#include "archive/format/records/invalidation.h"

#include <algorithm>

#include "archive/format/messages.h"
#include "core/common/error.h"
#include "core/common/safe_assert.h"

namespace ArchiveApi {
namespace {

// No value means that nothing was declared, which is not the same as a count of 0.
std::optional<uint32_t> Find(const PartialItems& items, uint64_t id, uint32_t attribute) {
    const auto item = items.find(id);
    if (item == items.end()) return {};
    const auto count = item->second.find(attribute);
    if (count == item->second.end()) return {};
    return count->second;
}

}  // namespace

// ---- OutputInvalidateSupp

void OutputInvalidateSupp::InvalidateItem(uint64_t id) {
    const std::lock_guard lock(mutex_);
    changed_ = true;
    items_.insert(id);
    // The counts of an item that is gone as a whole have no more use.
    partial_.erase(id);
}

InvalidationState OutputInvalidateSupp::IsItemInvalidated(uint64_t id) {
    const std::lock_guard lock(mutex_);
    return items_.contains(id) ? ITEM_INVALIDATED : ITEM_VALID;
}

bool OutputInvalidateSupp::HasInvalidatedItems() {
    const std::lock_guard lock(mutex_);
    return !items_.empty();
}

void OutputInvalidateSupp::SetAttributeCount(uint64_t id, uint32_t attribute, uint32_t parts) {
    const std::lock_guard lock(mutex_);
    changed_ = true;
    // The first call for an attribute sets its count, and later ones may only lower it: 5 and then
    // 3 is fine, 3 and then 5 fails the assertion.
    uint32_t& count = partial_[id].try_emplace(attribute, parts).first->second;
    SAFE_ASSERT(parts <= count);
    count = parts;
}

std::optional<uint32_t> OutputInvalidateSupp::GetAttributeCount(uint64_t id, uint32_t attribute) {
    const std::lock_guard lock(mutex_);
    return Find(partial_, id, attribute);
}

bool OutputInvalidateSupp::HasChanges() {
    const std::lock_guard lock(mutex_);
    return changed_;
}

std::set<uint64_t> OutputInvalidateSupp::GetInvalidatedItems(uint64_t first_id) {
    const std::lock_guard lock(mutex_);
    return {items_.lower_bound(first_id), items_.end()};
}

PartialItems OutputInvalidateSupp::GetPartialItems() {
    // The copy is made under the lock, so the caller can go through it while other threads add
    // items.
    const std::lock_guard lock(mutex_);
    return partial_;
}

void OutputInvalidateSupp::Clear() {
    const std::lock_guard lock(mutex_);
    items_.clear();
    partial_.clear();
}

// ---- InvalidateHandler

InvalidateHandler::InvalidateHandler(std::vector<IdRun> runs) : runs_(std::move(runs)) {
    // Sorted by the first id, so that a run can only touch the last one of those merged so far.
    std::ranges::sort(runs_);
    size_t count = 0;
    for (const IdRun run : runs_) {
        // Joins runs that overlap or adjoin: 1-5, 3-4 and 6-9 become 1-9. The order of the tests
        // matters: where the last id is the greatest possible, the first test holds and the sum,
        // which would wrap to 0, is not reached.
        if (count > 0 &&
            (run.first <= runs_[count - 1].last || run.first == runs_[count - 1].last + 1)) {
            // The run may lie inside the one before, as 3-4 does in 1-5, and must not shorten it.
            runs_[count - 1].last = std::max(runs_[count - 1].last, run.last);
        } else {
            // Compacts in place. The count never passes the run being read, so no unread run is
            // overwritten.
            runs_[count++] = run;
        }
    }
    runs_.resize(count);
    runs_.shrink_to_fit();
}

bool InvalidateHandler::IsItemInvalidated(uint64_t id) const {
    // This is the first run that begins after the id. As runs do not overlap, only the one before
    // it can hold the id.
    const auto behind = std::ranges::upper_bound(runs_, id, {}, &IdRun::first);
    return behind != runs_.begin() && id <= std::prev(behind)->last;
}

// ---- InputSessionInvalidateSupp

InvalidationState InputSessionInvalidateSupp::IsItemInvalidated(uint64_t id) {
    // What was added in memory comes first, then the lists from before the checkpoint, so an id
    // that is in both stored lists is reported as the latter.
    if (OutputInvalidateSupp::IsItemInvalidated(id)) return ITEM_INVALIDATED;
    if (before_checkpoint_.IsItemInvalidated(id)) return ITEM_INVALIDATED_BEFORE_CHECKPOINT;
    return others_.IsItemInvalidated(id) ? ITEM_INVALIDATED : ITEM_VALID;
}

bool InputSessionInvalidateSupp::HasInvalidatedItems() {
    return OutputInvalidateSupp::HasInvalidatedItems() || !before_checkpoint_.IsEmpty() ||
           !others_.IsEmpty();
}

std::optional<uint32_t> InputSessionInvalidateSupp::GetAttributeCount(uint64_t id,
                                                                      uint32_t attribute) {
    const auto count = OutputInvalidateSupp::GetAttributeCount(id, attribute);
    // A count set since reading replaces the stored one, even when it is 0.
    return count ? count : Find(stored_partial_, id, attribute);
}

// ---- InputInvalidateSupp

void InputInvalidateSupp::InvalidateItem(uint64_t id) {
    if (!output_) throw Common::Error(Messages::InvalidApiUsage);
    output_->InvalidateItem(id);
}

InvalidationState InputInvalidateSupp::IsItemInvalidated(uint64_t id) {
    const InvalidationState state = output_ ? output_->IsItemInvalidated(id) : ITEM_VALID;
    // ITEM_VALID is 0, so the session is asked only when the output knows nothing of the item.
    return state || !session_ ? state : session_->IsItemInvalidated(id);
}

bool InputInvalidateSupp::HasInvalidatedItems() {
    return (output_ && output_->HasInvalidatedItems()) ||
           (session_ && session_->HasInvalidatedItems());
}

void InputInvalidateSupp::SetAttributeCount(uint64_t id, uint32_t attribute, uint32_t parts) {
    // Without an output the count is dropped, while InvalidateItem throws.
    if (output_) output_->SetAttributeCount(id, attribute, parts);
}

std::optional<uint32_t> InputInvalidateSupp::GetAttributeCount(uint64_t id, uint32_t attribute) {
    const auto count = output_ ? output_->GetAttributeCount(id, attribute) : std::nullopt;
    return count || !session_ ? count : session_->GetAttributeCount(id, attribute);
}

}  // namespace ArchiveApi
