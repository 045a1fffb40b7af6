#include "archive/format/writing/output_item_from_input.h"

#include <algorithm>
#include <set>

#include "archive/format/reading/input_item.h"
#include "archive/format/writing/consolidation.h"
#include "archive/format/writing/output_archive.h"

namespace ArchiveApi {
namespace {

template <class Visitor>
void ForEachValidChild(InputItem& item, Visitor visit) {
    ChildCursor cursor;
    while (item.MoveToNextChild(cursor))
        if (!item.IsChildInvalidated(cursor)) visit(GetChildId(cursor));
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
    std::set<uint64_t> known;  // several sessions can list a child
    ForEachValidChild(*item, [&](uint64_t id) {
        if (known.insert(id).second) subitem_ids_.push_back(id);
    });
}

void OutputItemFromInput::SetSliceBounds(Bounds& bounds) {
    InputArchive& input = archive_.GetUsedInputArchive();
    bounds.slice = bounds.first_slice = GetBaseItem()->GetId();
    bounds.next_slice = input.GetNextSliceId(bounds.slice);
    for (uint64_t id = input.GetPrevSliceId(bounds.slice);
         id != 0 && input.GetInvalidateItemsSupp().IsItemInvalidated(id);
         id = input.GetPrevSliceId(id))
        bounds.first_slice = id;
}

void OutputItemFromInput::CollectCarriedChildren(const Bounds& bounds) {
    if (!bounds.IsSet()) return;
    InputArchive& input = archive_.GetUsedInputArchive();
    const auto has_later_version = [&input](uint64_t id, uint64_t largest_id) {
        return input.EnumLinkedFromItems(id, largest_id, false)->MoveNext();
    };
    // Items that are marked so leave the children of their earlier versions behind.
    const auto is_mark = [](const ResidentAttribute& attribute) {
        return attribute.id == 17 && attribute.data == std::vector<uint8_t>{5};
    };
    InputItem& base = *GetBaseItem();
    if (std::ranges::any_of(base.GetResidentAttributes(), is_mark) &&
        !has_later_version(base.GetId(), ITEM_ID_MAX))
        return;

    for (auto version = base.GetLinkedItem(LINK_VERSION);
         version && version->GetId() >= bounds.first_slice;
         version = version->GetLinkedItem(LINK_VERSION))
        ForEachValidChild(*version, [&](uint64_t id) {
            if (!has_later_version(id, bounds.next_slice)) subitem_ids_.push_back(id);
        });
}

void OutputItemFromInput::RelinkFromInput(const Bounds& bounds) {
    const auto link_to_copy = [&](const std::shared_ptr<InputItem>& linked, LinkPolicy policy) {
        if (!linked || linked->IsItemInvalidated()) return;
        const auto copy = bounds.new_ids.find(linked->GetId());
        if (copy != bounds.new_ids.end()) SetLink(copy->second, policy);
    };
    link_to_copy(GetBaseItem()->GetLinkedItem(LINK_PROTOTYPE), LINK_PROTOTYPE);

    auto version = GetBaseItem()->GetLinkedItem(LINK_VERSION);
    while (version && (version->GetId() >= bounds.first_slice || version->IsItemInvalidated()))
        version = version->GetLinkedItem(LINK_VERSION);
    link_to_copy(version, LINK_VERSION);

    CollectCarriedChildren(bounds);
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
