#include "archive/format/writing/consolidation.h"

#include <algorithm>
#include <unordered_set>

#include "archive/format/reading/input_item.h"
#include "archive/format/records/item_ids.h"
#include "archive/format/units/output_stream_manager.h"
#include "archive/format/writing/block_sparser.h"
#include "archive/format/writing/metadata_manager.h"
#include "archive/format/writing/output_item_from_input.h"
#include "core/common/tracing.h"

namespace ArchiveApi {
namespace {

using Common::Error;

// Items that nobody sees any more, but that are valid, because only their parents were deleted: a
// later version of them stands in every slice that is left. Their copies would come back.
void InvalidateReplacedItems(InputArchive& input) {
    InvalidateItemsSupp& invalidation = input.GetInvalidateItemsSupp();
    std::vector<uint64_t> valid_slices;
    for (uint64_t id = input.GetNextSliceId(0); id != ITEM_ID_MAX; id = input.GetNextSliceId(id))
        if (!invalidation.IsItemInvalidated(id)) valid_slices.push_back(id);
    valid_slices.push_back(ITEM_ID_MAX);

    uint64_t largest_id = 0;  // of a version that counts; 0 for slices behind which none is valid
    VisitItems(input, [&](InputItem& item, InputItem& parent) {
        const uint64_t id = item.GetId();
        if (parent.GetId() == ITEM_ID_ROOT) {
            const auto next = std::ranges::upper_bound(valid_slices, id);
            largest_id = next == valid_slices.end() || *next == ITEM_ID_MAX ? 0 : next[1];
        } else if (largest_id != 0 && parent.GetParentId() != ITEM_ID_ROOT &&
                   invalidation.IsItemInvalidated(parent.GetId()) &&
                   !invalidation.IsItemInvalidated(id) &&
                   input.EnumLinkedFromItems(id, largest_id, false)->MoveNext()) {
            input.InvalidateSessionItem(id);
        }
    });
}

}  // namespace

void VisitItems(InputArchive& input,
                const std::function<void(InputItem& item, InputItem& parent)>& visit) {
    struct Level {
        std::shared_ptr<InputItem> item;
        ChildCursor cursor;
    };
    std::vector<Level> path;
    std::unordered_set<uint64_t> ids{ITEM_ID_ROOT};  // a damaged tree may lead back to itself
    path.push_back({input.GetItem(ITEM_ID_ROOT), {}});
    while (!path.empty()) {
        Level& level = path.back();
        if (!level.item->MoveToNextChild(level.cursor)) {
            path.pop_back();
            continue;
        }
        if (!ids.insert(GetChildId(level.cursor)).second) continue;
        const std::shared_ptr<InputItem> item = level.item->GetChild(level.cursor);
        visit(*item, *level.item);
        path.push_back({item, {}});
    }
}

// ---- The index of digests

HashBlockIndex* OutputArchive::GetHashBlockIndex() {
    if (!hash_blocks_ && options_->IsDeduplication()) {
        hash_blocks_ = std::make_unique<HashBlockIndex>();
        IndexHashBlocks();
    }
    return hash_blocks_.get();
}

void OutputArchive::IndexHashBlocks() try {
    const auto add = [this](InputItem& item) {
        if (item.IsItemInvalidated() || !item.IsHashAvailable()) return;
        for (const uint32_t attribute : {2, 4}) {
            const NonresidentAttributeHash* const hash = item.GetAttributeHash(attribute);
            for (uint32_t i = 0; hash && i != hash->GetCount(); ++i)
                hash_blocks_->Add(hash->GetHashDigest(i), item.GetNonresidentMark(attribute, i),
                                  hash->GetIndexFlag(i));
        }
    };
    const auto is_deleted = [this](uint64_t id) {
        return input_.GetInvalidateItemsSupp().IsItemInvalidated(id) != ITEM_VALID;
    };
    uint64_t slice = input_.GetNextSliceId(0);
    while (slice != ITEM_ID_MAX && !is_deleted(slice)) slice = input_.GetNextSliceId(slice);
    if (slice == ITEM_ID_MAX) {
        input_.VisitItemsWithDigests(
            [&](uint64_t id, UnitPosition position) { add(*input_.GetItemAt(id, position)); });
        return;
    }
    // The data of deleted items, and of those below them, may be gone.
    std::unordered_set<uint64_t> deleted;
    VisitItems(input_, [&](InputItem& item, InputItem& parent) {
        if (is_deleted(item.GetId()) || deleted.contains(parent.GetId()))
            deleted.insert(item.GetId());
        else
            add(item);
    });
} catch (const Error& error) {
    // What is damaged can't be used again, but backups go on.
    Common::TraceCommonError(3, error);
}

// ---- A session that never ended

// Items that were open when it broke off are known from the way to others, and have no place among
// the children of their parents. They get one; all else is in the file.
void OutputArchive::CopyBrokenSession() {
    PendingItems copies;
    const auto copy = [&](uint64_t id, uint64_t parent_id) {
        auto item = std::make_unique<OutputItemFromInput>(*this, id, parent_id);
        item->PreloadFromItem(parent_id, false);
        PendingItem& entry = copies[id];
        entry.item = std::move(item);
        entry.is_used = false;
        return entry.item.get();
    };
    std::vector<OutputItem*> parents{copy(ITEM_ID_ROOT, ITEM_ID_MAX)};
    while (!parents.empty()) {
        OutputItem& parent = *parents.back();
        parents.pop_back();
        const std::shared_ptr<ItemIdEnumerator> children = input_.EnumItemIdSet(parent.GetId());
        if (!children) continue;
        for (uint64_t id = children->Next(); id != ITEM_ID_MAX; id = children->Next()) {
            if (copies.contains(id)) throw Error(Messages::MetadataReadError).With("id", id);
            parent.GetSubitemIds().push_back(id);
            parents.push_back(copy(id, parent.GetId()));
        }
    }
    metadata_manager_->DoMetadataTree(copies);
}

// ---- Consolidation

Error OutputArchive::Consolidate() try {
    if (input_.GetPreloadSessionResult() == SF_EMPTY) return {};
    InvalidateReplacedItems(input_);

    last_item_id_ = 0;
    deduplication_ = std::make_shared<KeyValueStorage>();
    metadata_manager_ = std::make_unique<MetadataManager>(*this, *metadata_, *data_);
    metadata_manager_->DoStart();
    const std::unordered_map<uint64_t, uint64_t> new_ids = CopyAllItems();
    metadata_manager_->DoInvalidateItems();
    if (InputStreamManager* const data = input_.GetInputDataStreamManager())
        metadata_manager_->DoUnitInfo(*data->GetUnitInfoIterator());
    std::unique_ptr<BlockSparser> sparser;
    if (options_->GetOperationValue() == kFreeUnusedData)
        sparser = std::make_unique<BlockSparser>(
            input_, data_->GetFile(), data_start_,
            [&new_ids](uint64_t id) { return new_ids.contains(id); });
    EndSession(sparser.get());
    if (sparser) sparser->SparseBlocks();
    return {};
} catch (const Error& error) {
    return error;
}

std::unordered_map<uint64_t, uint64_t> OutputArchive::CopyAllItems() {
    struct Level {
        OutputItem* copy;
        uint64_t id;  // the old one
        std::vector<uint64_t> children;
        size_t next = 0;
    };
    std::vector<Level> path;
    std::unordered_set<uint64_t> path_ids;
    uint64_t most_copies =
        1000;  // an item can be there twice, but no tree that doubles at each level
    Bounds bounds;
    std::optional<uint64_t> previous_slice;

    const auto enter = [&](uint64_t id, uint64_t parent_id, uint64_t new_parent_id) {
        if (!path_ids.insert(id).second || last_item_id_ > most_copies)
            throw Error(Messages::MetadataReadError).With("id", id);
        auto copy = std::make_unique<OutputItemFromInput>(*this, id, new_parent_id);
        copy->PreloadFromItem(parent_id, true);
        if (id != ITEM_ID_ROOT) {
            copy->SetItemId(NewItemId());
            if (bounds.new_ids.emplace(id, copy->GetId()).second) most_copies += 16;
        }
        // What was cut must not pass for whole.
        for (uint32_t i = 0; i != copy->GetNonresidentAttributes().size(); ++i)
            if (const auto parts = input_.GetInvalidateItemsSupp().GetAttributeCount(id, i))
                invalidation_.SetAttributeCount(copy->GetId(), i, *parts);
        if (id != ITEM_ID_ROOT && parent_id == ITEM_ID_ROOT) {
            copy->SetSliceBounds(bounds);
            copy->CollectCarriedChildren(bounds);
            if (options_->GetSchemaVersion() == 0 && previous_slice)
                copy->SetLink(*previous_slice, LINK_VERSION);
            previous_slice = copy->GetId();
        } else if (id != ITEM_ID_ROOT) {
            copy->RelinkFromInput(bounds);
        }
        path.push_back({copy.get(), id, std::exchange(copy->GetSubitemIds(), {})});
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
        // Links lead to earlier slices, whose records must lie in the file by then.
        if (path.size() == 1)
            IntermediateFlush();
        else
            CheckIntermediateFlush();
    }
    return std::move(bounds.new_ids);
}

}  // namespace ArchiveApi
