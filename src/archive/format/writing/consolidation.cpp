#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/units/output_stream_manager.h"
#include "archive/format/writing/metadata_manager.h"
#include "archive/format/writing/output_item_from_input.h"

namespace ArchiveApi {
namespace {

using Common::Error;

// What was copied so far. Items are known by their old ids, copies by the new ones.
struct Copies {
    // The copy that has the children of this item: its own, or that of a later version, which took
    // them over.
    std::optional<uint64_t> Find(uint64_t id) const {
        for (const auto* ids : {&new_ids, &heirs})
            if (const auto copy = ids->find(id); copy != ids->end()) return copy->second;
        return {};
    }

    std::unordered_map<uint64_t, uint64_t> new_ids, heirs;
};

// Items that are marked so leave the children of earlier versions behind, unless they have to hand
// them on.
bool LeavesChildren(InputItem& item) {
    const auto is_mark = [](const ResidentAttribute& attribute) {
        return attribute.id == 17 && attribute.data == std::vector<uint8_t>{5};
    };
    return std::ranges::any_of(item.GetResidentAttributes(), is_mark) &&
           !item.GetArchive().EnumLinkedFromItems(item.GetId(), ITEM_ID_MAX, false)->MoveNext();
}

// Adds the children that a copy gets: those of its item, and those that this has from earlier
// versions. Where another copy has the rest of them, which may be one of this very item, it is
// given and must be linked to.
std::optional<uint64_t> CollectCarriedChildren(OutputItem& copy, Copies& copies,
                                               std::vector<uint64_t>& children) {
    std::shared_ptr<InputItem> item = copy.GetBaseItem();
    if (const auto other_copy = copies.Find(item->GetId())) return other_copy;

    InputArchive& input = item->GetArchive();
    const bool leaves_children = LeavesChildren(*item);
    std::unordered_set<uint64_t> replaced;  // the children of later versions, and what they replace
    while (true) {
        const bool takes_children = item == copy.GetBaseItem() || !leaves_children;
        std::unordered_set<uint64_t> ids;  // several sessions can list a child
        for (ChildCursor cursor; item->MoveToNextChild(cursor);) {
            const uint64_t id = GetChildId(cursor);
            if (ids.insert(id).second && takes_children && !replaced.contains(id) &&
                !item->IsChildInvalidated(cursor))
                children.push_back(id);
        }
        if (replaced.empty() && !children.empty())
            copies.heirs.emplace(item->GetId(), copy.GetId());

        const auto older = input.EnumLinkedToItems(item->GetId(), false);
        if (!older->MoveNext()) return {};
        if (const auto other_copy = copies.Find(older->GetCurrentId())) return other_copy;
        for (const uint64_t id : ids) {
            replaced.insert(id);
            for (const auto versions = input.EnumLinkedToItems(id, false); versions->MoveNext();)
                if (!replaced.insert(versions->GetCurrentId()).second) break;
        }
        item = item->GetLinkedItem(LINK_VERSION);
    }
}

}  // namespace

Error OutputArchive::Consolidate(std::optional<uint64_t> used_data_size) try {
    if (input_.GetPreloadSessionResult() == SF_EMPTY) return {};

    last_item_id_ = 0;
    deduplication_ = std::make_shared<SharedValues>();
    metadata_manager_ = std::make_unique<MetadataManager>(*this, *metadata_, *data_);
    metadata_manager_->SyncOnlyTheEnd();
    metadata_manager_->DoStart();
    CopyAllItems();
    metadata_manager_->DoInvalidateItems(0);
    if (InputStreamManager* const data = input_.GetInputDataStreamManager())
        metadata_manager_->DoUnitInfo(*data->GetUnitInfoIterator());
    used_data_size_ = used_data_size;
    EndSession(nullptr);
    return {};
} catch (const Error& error) {
    return error;
}

void OutputArchive::CopyAllItems() {
    struct Level {
        OutputItem* copy;
        uint64_t id;  // the old one
        std::vector<uint64_t> children;
        size_t next = 0;
    };
    std::vector<Level> path;
    std::unordered_set<uint64_t> path_ids;
    uint64_t most_copies = 1000;  // an item can be there twice, but damage could go on for ever
    Copies copies;
    std::optional<uint64_t> previous_slice;

    const auto enter = [&](uint64_t id, uint64_t parent_id, uint64_t new_parent_id) {
        if (!path_ids.insert(id).second || last_item_id_ > most_copies)
            throw Error(Messages::MetadataReadError).With("id", id);
        auto copy = std::make_unique<OutputItemFromInput>(*this, id, new_parent_id);
        copy->PreloadFromItem(parent_id);
        if (input_.GetMetadataEnd().is_damaged && copy->GetBaseItem()->HasLostValues())
            throw Error(Messages::MetadataReadError).With("id", id);
        if (id != ITEM_ID_ROOT) copy->SetItemId(NewItemId());
        // What was cut must not pass for whole.
        for (uint32_t i = 0; i != copy->GetNonresidentAttributes().size(); ++i)
            if (const auto parts = input_.GetInvalidateItemsSupp().GetAttributeCount(id, i))
                invalidation_.SetAttributeCount(copy->GetId(), i, *parts);

        std::vector<uint64_t> children;
        std::optional<uint64_t> version = CollectCarriedChildren(*copy, copies, children);
        if (id != ITEM_ID_ROOT && parent_id == ITEM_ID_ROOT && options_->GetSchemaVersion() == 0) {
            if (previous_slice) version = previous_slice;
            previous_slice = copy->GetId();
        }
        if (version) copy->SetLink(*version, LINK_VERSION);
        if (copies.new_ids.insert_or_assign(id, copy->GetId()).second) most_copies += 16;
        if (const auto prototype = copy->GetBaseItem()->GetLinkedItem(LINK_PROTOTYPE))
            if (const auto found = copies.new_ids.find(prototype->GetId());
                found != copies.new_ids.end())
                copy->SetLink(found->second, LINK_PROTOTYPE);

        path.push_back({copy.get(), id, std::move(children)});
        items_[copy->GetId()].item = std::move(copy);
    };
    enter(ITEM_ID_ROOT, ITEM_ID_MAX, ITEM_ID_MAX);
    while (!path.empty()) {
        Level& level = path.back();
        if (level.next != level.children.size()) {
            const uint64_t id = level.children[level.next++];
            OutputItem& parent = *level.copy;
            enter(id, level.id, parent.GetId());
            parent.GetSubitemIds().push_back(path.back().copy->GetId());
            continue;
        }
        MarkItemAsFree(*level.copy);
        path_ids.erase(level.id);
        path.pop_back();
        // Links lead to earlier copies, whose records must lie in the file by then.
        if (path.size() == 1)
            IntermediateFlush();
        else
            CheckIntermediateFlush();
    }
}

}  // namespace ArchiveApi
