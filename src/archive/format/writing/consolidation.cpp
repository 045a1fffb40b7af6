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
using Children = std::vector<const ItemTable::Item*>;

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
bool LeavesChildren(const LinkTable& links, uint64_t id, const ItemRecord& record) {
    bool is_marked = false;
    record.VisitResident([&](uint32_t attribute, ItemRecord::Bytes data) {
        is_marked |= attribute == 17 && data.size() == 1 && data[0] == 5;
    });
    return is_marked && links.FindByTarget(id).empty();
}

// Gives the children that the copy of an item gets: its own, and those that it has from earlier
// versions. Where another copy has the rest of them, which may be one of this very item, the new
// one must link to that.
Children CollectChildren(InputArchive& input, const ItemTable& items, uint64_t id,
                         const StoredItem* record, uint64_t copy_id, Copies& copies,
                         std::optional<uint64_t>& other_copy) {
    Children children;
    if ((other_copy = copies.Find(id))) return children;
    const LinkTable& links = input.GetLinks();
    const LinkRecord* older = links.Find(id);
    const bool leaves_children = older && LeavesChildren(links, id, record->GetRecord());
    std::unordered_set<uint64_t> replaced;  // the children of later versions, and what they replace
    for (uint64_t version = id;; version = older->to_id, older = links.Find(version)) {
        Error damage;
        const Children all = items.GetChildren(version, &damage);
        Common::ThrowIfError(damage);
        if (version == id || !leaves_children)
            std::ranges::copy_if(all, std::back_inserter(children), [&](const auto* child) {
                return !replaced.contains(child->id) &&
                       !input.GetInvalidateItemsSupp().IsItemInvalidated(child->id);
            });
        if (replaced.empty() && !children.empty()) copies.heirs.emplace(version, copy_id);
        if (!older || (other_copy = copies.Find(older->to_id))) return children;
        // Throws where damage has taken that version: no list tells which children it had.
        if (input.GetMetadataEnd().is_damaged)
            input.ReadRecord(older->to_position, sizeof(uint32_t));
        for (const ItemTable::Item* const child : all) {
            replaced.insert(child->id);
            for (const LinkRecord* link = links.Find(child->id); link;
                 link = links.Find(link->to_id))
                if (!replaced.insert(link->to_id).second) break;
        }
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

// What was cut must not pass for whole, and values that items share are written anew.
void OutputArchive::KeepWhatBelongsTo(uint64_t id, const StoredItem& item) {
    item.GetRecord().VisitNonresident([&](uint32_t attribute, auto) {
        if (const auto parts = item.GetPartCount(attribute))
            invalidation_.SetAttributeCount(id, attribute, *parts);
    });
    item.GetRecord().VisitResident([&](uint32_t attribute, ItemRecord::Bytes data) {
        Md5Digest key;
        if (!(attribute & DEDUBLICATED_RESIDENT) || data.size() != key.size()) return;
        std::ranges::copy(data, key.begin());
        if (deduplication_->Find(key)) return;
        if (const auto* const value = input_.GetDeduplicationStorage()->Find(key))
            deduplication_->Put(*value);
        else if (input_.GetMetadataEnd().is_damaged)
            throw Error(Messages::MetadataReadError).With("id", id);
    });
}

void OutputArchive::CopyAllItems() {
    struct Level {
        OutputItem* copy;
        uint64_t id;  // the old one
        Children children;
        size_t next = 0;
    };
    const ItemTable items(input_);
    std::vector<Level> path;
    uint64_t most_copies = 1000;  // an item can be there twice, but damage could go on for ever
    Copies copies;
    std::optional<uint64_t> previous_slice;

    const auto enter = [&](std::unique_ptr<OutputItem> copy, uint64_t id) {
        std::optional<uint64_t> version;
        Children children = CollectChildren(input_, items, id, copy->GetStoredItem(), copy->GetId(),
                                            copies, version);
        if (copy->GetParentId() == ITEM_ID_ROOT && id != ITEM_ID_ROOT &&
            options_->GetSchemaVersion() == 0) {
            if (previous_slice) version = previous_slice;
            previous_slice = copy->GetId();
        }
        if (version) copy->SetLink(*version, LINK_VERSION);
        if (copies.new_ids.insert_or_assign(id, copy->GetId()).second)
            most_copies += 16;
        else if (std::ranges::find(path, id, &Level::id) != path.end() ||
                 last_item_id_ > most_copies)
            throw Error(Messages::MetadataReadError).With("id", id);
        path.push_back({copy.get(), id, std::move(children)});
        items_[copy->GetId()].item = std::move(copy);
    };
    enter(std::make_unique<OutputItemCommon>(*this, ITEM_ID_ROOT, ITEM_ID_ROOT), ITEM_ID_ROOT);
    while (!path.empty()) {
        Level& level = path.back();
        if (level.next != level.children.size()) {
            const ItemTable::Item& child = *level.children[level.next++];
            const uint64_t id = NewItemId();
            level.copy->GetSubitemIds().push_back(id);
            StoredItem stored(input_, child);
            KeepWhatBelongsTo(id, stored);
            enter(std::make_unique<OutputItemFromInput>(*this, id, level.copy->GetId(),
                                                        std::move(stored)),
                  child.id);
            continue;
        }
        MarkItemAsFree(*level.copy);
        path.pop_back();
        // Links lead to earlier copies, whose records must lie in the file by then.
        if (path.size() == 1)
            IntermediateFlush();
        else
            CheckIntermediateFlush();
    }
}

}  // namespace ArchiveApi
