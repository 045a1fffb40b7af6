#include "archive/format/writing/consolidation.h"

#include <unordered_set>

#include "archive/format/reading/input_item.h"
#include "archive/format/units/output_stream_manager.h"
#include "archive/format/writing/block_sparser.h"
#include "archive/format/writing/kept_items.h"
#include "archive/format/writing/metadata_manager.h"
#include "archive/format/writing/output_item_from_input.h"

namespace ArchiveApi {

using Common::Error;

Error OutputArchive::Consolidate() try {
    if (input_.GetPreloadSessionResult() == SF_EMPTY) return {};

    last_item_id_ = 0;
    deduplication_ = std::make_shared<KeyValueStorage>();
    metadata_manager_ = std::make_unique<MetadataManager>(*this, *metadata_, *data_);
    metadata_manager_->DoStart();
    CopyAllItems();
    metadata_manager_->DoInvalidateItems(0);
    if (InputStreamManager* const data = input_.GetInputDataStreamManager())
        metadata_manager_->DoUnitInfo(*data->GetUnitInfoIterator());
    std::unique_ptr<BlockSparser> sparser;
    if (options_->GetOperationValue() == kFreeUnusedData)
        sparser = std::make_unique<BlockSparser>(
            input_, data_->GetFile(), data_start_,
            [this](uint64_t id) { return GetKeptItems().Contains(id); });
    EndSession(sparser.get());
    if (sparser) sparser->SparseBlocks();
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
        copy->PreloadFromItem(parent_id, true);
        if (id != ITEM_ID_ROOT) copy->SetItemId(NewItemId());
        // What was cut must not pass for whole.
        for (uint32_t i = 0; i != copy->GetNonresidentAttributes().size(); ++i)
            if (const auto parts = input_.GetInvalidateItemsSupp().GetAttributeCount(id, i))
                invalidation_.SetAttributeCount(copy->GetId(), i, *parts);

        std::optional<uint64_t> version = copy->CollectCarriedChildren(copies);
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
        // Links lead to earlier copies, whose records must lie in the file by then.
        if (path.size() == 1)
            IntermediateFlush();
        else
            CheckIntermediateFlush();
    }
}

}  // namespace ArchiveApi
