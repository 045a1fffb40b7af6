#include "archive/format/writing/kept_items.h"

#include "archive/format/reading/files_input_archive.h"
#include "core/common/tracing.h"

namespace ArchiveApi {

KeptItems::KeptItems(InputArchive& input)
    : input_(input),
      is_nothing_deleted_(!input.GetInvalidateItemsSupp().HasInvalidatedItems()),
      root_(input.GetItem(ITEM_ID_ROOT)) {}

bool KeptItems::Contains(uint64_t id) {
    // Items with higher ids belong to the session that is being written.
    if (is_nothing_deleted_ || id > input_.GetLastItemId()) return true;
    const std::lock_guard lock(input_.GetMutex());
    // An item gets its id after its slice. So most are found without a look at other slices.
    if (!ids_.Contains(id)) AddSlice(input_.GetPrevSliceId(id + 1));
    if (!ids_.Contains(id)) AddAll();
    return ids_.Contains(id);
}

// Damage hides what lies behind it, also from those who ask.
template <class Call>
void KeptItems::Try(const Call& call) {
    try {
        call();
    } catch (...) {
        error_ = Common::ConvertAnyExceptionToError();
        Common::TraceErrorAtLevel1(error_);
    }
}

void KeptItems::AddSlice(uint64_t id) {
    if (id == 0 || input_.GetInvalidateItemsSupp().IsItemInvalidated(id) || !ids_.Insert(id))
        return;
    Try([&] { AddChildren(root_->FindSubitem(id)); });
}

void KeptItems::AddAll() {
    if (std::exchange(has_all_, true)) return;
    Try([&] {
        for (ChildCursor cursor; root_->MoveToNextChild(cursor);) AddSlice(GetChildId(cursor));
    });
    // The last version first, so that each is opened once.
    while (!versions_.empty()) {
        const auto [id, later_id] = *versions_.rbegin();
        versions_.erase(id);
        if (ids_.Contains(id)) continue;
        Try([&] { AddChildren(input_.GetLinkedItem(LINK_VERSION, later_id)); });
    }
}

void KeptItems::AddChildren(std::shared_ptr<InputItem> item) {
    std::vector<WalkLevel> path;
    const auto enter = [&](std::shared_ptr<InputItem> next) {
        const uint64_t id = next->GetId();
        path.push_back({std::move(next)});
        const auto version = input_.EnumLinkedToItems(id, false);
        if (version->MoveNext()) versions_.emplace(version->GetCurrentId(), id);
    };
    enter(std::move(item));
    while (!path.empty())
        Try([&] {
            const WalkLevel* const level = MoveToNextItem(path);
            if (level && !level->item->IsChildInvalidated(level->cursor) &&
                ids_.Insert(GetChildId(level->cursor)))
                enter(level->item->GetChild(level->cursor));
        });
}

}  // namespace ArchiveApi
