#include "archive/format/writing/kept_items.h"

#include "archive/format/reading/input_item.h"
#include "core/common/tracing.h"

namespace ArchiveApi {

KeptItems::KeptItems(InputArchive& input)
    : input_(input), is_nothing_deleted_(!input.GetInvalidateItemsSupp().HasInvalidatedItems()) {}

bool KeptItems::Contains(uint64_t id) {
    // Items with higher ids belong to the session that is being written.
    if (is_nothing_deleted_ || id > input_.GetLastItemId()) return true;
    const std::lock_guard lock(input_.GetMutex());
    while (!ids_.Contains(id))
        if (!AddMore()) return false;
    return true;
}

// The last slice comes first: it has most of what is asked for. Earlier versions follow when all
// slices are known, the last one first again, so that each is opened once.
bool KeptItems::AddMore() {
    if (slice_ != 0) slice_ = input_.GetPrevSliceId(slice_);
    if (slice_ != 0) {
        if (!input_.GetInvalidateItemsSupp().IsItemInvalidated(slice_) && ids_.Insert(slice_))
            Common::TraceExceptionOf(
                [&] { AddChildren(input_.GetItem(ITEM_ID_ROOT)->FindSubitem(slice_)); });
        return true;
    }
    if (versions_.empty()) return false;
    const auto [id, later_id] = *versions_.rbegin();
    versions_.erase(id);
    if (!ids_.Contains(id))
        Common::TraceExceptionOf(
            [&] { AddChildren(input_.GetLinkedItem(LINK_VERSION, later_id)); });
    return true;
}

// Damage hides what lies behind it, also from those who ask.
void KeptItems::AddChildren(std::shared_ptr<InputItem> item) {
    struct Level {
        std::shared_ptr<InputItem> item;
        ChildCursor cursor;
    };
    std::vector<Level> path;
    const auto enter = [&](std::shared_ptr<InputItem> next) {
        const uint64_t id = next->GetId();
        path.push_back({std::move(next), {}});
        const auto version = input_.EnumLinkedToItems(id, false);
        if (version->MoveNext() && !ids_.Contains(version->GetCurrentId()))
            versions_.emplace(version->GetCurrentId(), id);
    };
    enter(std::move(item));
    while (!path.empty()) {
        Level& level = path.back();
        bool has_next = false;
        Common::TraceExceptionOf([&] { has_next = level.item->MoveToNextChild(level.cursor); });
        if (!has_next) {
            path.pop_back();
            continue;
        }
        const uint64_t id = GetChildId(level.cursor);
        if (level.item->IsChildInvalidated(level.cursor) || !ids_.Insert(id)) continue;
        versions_.erase(id);
        Common::TraceExceptionOf([&] { enter(level.item->GetChild(level.cursor)); });
    }
}

}  // namespace ArchiveApi
