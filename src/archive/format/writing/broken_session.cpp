#include "archive/format/writing/broken_session.h"

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/writing/metadata_manager.h"
#include "archive/format/writing/output_item_from_input.h"

namespace ArchiveApi {

void CompleteBrokenSession(OutputArchive& archive, MetadataManager& metadata) {
    InputArchive& input = archive.GetUsedInputArchive();
    metadata.DoStartSynchro();
    PendingItems copies;
    const auto copy = [&](uint64_t id, uint64_t parent_id) {
        auto item = std::make_unique<OutputItemFromInput>(archive, id, parent_id);
        item->PreloadFromItem(parent_id);
        PendingItem& entry = copies[id];
        entry.item = std::move(item);
        entry.is_used = false;
        return entry.item.get();
    };
    std::vector<OutputItem*> parents{copy(ITEM_ID_ROOT, ITEM_ID_MAX)};
    while (!parents.empty()) {
        OutputItem& parent = *parents.back();
        parents.pop_back();
        const std::shared_ptr<ItemIdEnumerator> children = input.EnumItemIdSet(parent.GetId());
        for (uint64_t id = children->Next(); id != ITEM_ID_MAX; id = children->Next()) {
            if (copies.contains(id))
                throw Common::Error(Messages::MetadataReadError).With("id", id);
            parent.GetSubitemIds().push_back(id);
            parents.push_back(copy(id, parent.GetId()));
        }
    }
    metadata.DoMetadataTree(copies);
    // Only what that session has lost. All else is deleted once the new one has ended.
    metadata.DoInvalidateItems(input.GetLastCompleteItemId() + 1);
    metadata.DoSynchro(input.GetLastItemId());
}

}  // namespace ArchiveApi
