#include "archive/format/writing/output_item_from_input.h"

#include <algorithm>
#include <unordered_set>

#include "archive/format/reading/input_item.h"
#include "archive/format/writing/consolidation.h"
#include "archive/format/writing/output_archive.h"

namespace ArchiveApi {
namespace {

template <class Visitor>
void ForEachChild(InputItem& item, Visitor visit) {
    std::unordered_set<uint64_t> ids;  // several sessions can list a child
    for (ChildCursor cursor; item.MoveToNextChild(cursor);)
        if (ids.insert(GetChildId(cursor)).second)
            visit(GetChildId(cursor), item.IsChildInvalidated(cursor));
}

// Items that are marked so leave the children of earlier versions behind, unless they have to hand
// them on.
bool LeavesChildren(InputItem& item) {
    const auto is_mark = [](const ResidentAttribute& attribute) {
        return attribute.id == 17 && attribute.data == std::vector<uint8_t>{5};
    };
    return std::ranges::any_of(item.GetResidentAttributes(), is_mark) &&
           !item.GetArchive().EnumLinkedFromItems(item.GetId(), ITEM_ID_MAX, false)->MoveNext();
}

}  // namespace

void OutputItemFromInput::PreloadFromItem(uint64_t input_parent_id, bool copy_children) {
    InputArchive& input = archive_.GetUsedInputArchive();
    std::shared_ptr<InputItem> item = input.FindOpenItem(id_);
    if (!item)
        item = id_ == ITEM_ID_ROOT ? input.GetItem(id_, input_parent_id)
                                   : input.GetItem(input_parent_id)->FindSubitem(id_);
    if (!item) throw Common::Error(Messages::LibraryInternalError);
    SetBaseItem(item);

    if (!copy_children) return;
    ForEachChild(*item, [this](uint64_t id, bool is_deleted) {
        if (!is_deleted) subitem_ids_.push_back(id);
    });
}

std::optional<uint64_t> OutputItemFromInput::CollectCarriedChildren(Copies& copies) {
    InputArchive& input = archive_.GetUsedInputArchive();
    const auto find_older = [&input](uint64_t id) { return input.EnumLinkedToItems(id, false); };
    std::shared_ptr<InputItem> item = GetBaseItem();
    if (const auto copy = copies.Find(item->GetId())) {
        subitem_ids_.clear();
        return copy;
    }
    const bool leaves_children = LeavesChildren(*item);

    std::unordered_set<uint64_t> replaced;  // the children of later versions, and what they replace
    while (true) {
        const auto older = find_older(item->GetId());
        if (!older->MoveNext()) return {};
        if (const auto copy = copies.Find(older->GetCurrentId())) return copy;

        ForEachChild(*item, [&](uint64_t id, bool) {
            replaced.insert(id);
            for (const auto versions = find_older(id); versions->MoveNext();)
                if (!replaced.insert(versions->GetCurrentId()).second) break;
        });
        item = item->GetLinkedItem(LINK_VERSION);
        if (leaves_children) continue;
        ForEachChild(*item, [&](uint64_t id, bool is_deleted) {
            if (!is_deleted && !replaced.contains(id)) subitem_ids_.push_back(id);
        });
        if (replaced.empty() && !subitem_ids_.empty()) copies.heirs.emplace(item->GetId(), id_);
    }
}

const std::deque<ResidentAttribute>& OutputItemFromInput::GetResidentAttributes() {
    return GetBaseItem()->GetResidentAttributes();
}
const std::deque<NonresidentAttribute>& OutputItemFromInput::GetNonresidentAttributes() {
    return GetBaseItem()->GetNonresidentAttributes();
}
std::shared_ptr<Mark> OutputItemFromInput::GetHashMark() { return GetBaseItem()->GetHashMark(); }
uint32_t OutputItemFromInput::GetHashRawSize() { return GetBaseItem()->GetHashRawSize(); }

}  // namespace ArchiveApi
