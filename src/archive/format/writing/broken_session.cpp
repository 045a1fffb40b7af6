/*
 * Copies the item tree of the input into pending items, starting at the root, and has them written
 * as one metadata tree, followed by the invalidated items and a synchro record with the last item
 * id. No session start is written, since the old session goes on: DoStartSynchro only lets the
 * writing begin.
 */
#include "archive/format/writing/broken_session.h"

#include "archive/format/reading/files_input_archive.h"
#include "archive/format/writing/metadata_manager.h"
#include "archive/format/writing/output_item_from_input.h"

namespace ArchiveApi {

void CompleteBrokenSession(OutputArchive& archive, MetadataManager& metadata) {
    InputArchive& input = archive.GetUsedInputArchive();
    metadata.DoStartSynchro();
    PendingItems copies;
    const auto add = [&](std::unique_ptr<OutputItem> item) {
        PendingItem& entry = copies[item->GetId()];
        entry.item = std::move(item);
        entry.is_used = false;
        return entry.item.get();
    };
    std::vector<OutputItem*> parents{
        add(std::make_unique<OutputItemCommon>(archive, ITEM_ID_ROOT, ITEM_ID_ROOT))};
    while (!parents.empty()) {
        OutputItem& parent = *parents.back();
        parents.pop_back();
        const std::shared_ptr<ItemIdEnumerator> children = input.EnumItemIdSet(parent.GetId());
        for (uint64_t id = children->Next(); id != ITEM_ID_MAX; id = children->Next()) {
            // In a damaged tree an id that turns up twice could keep the walk going for ever, and
            // replacing its entry would destroy an item that `parents` may still point to.
            if (copies.contains(id))
                throw Common::Error(Messages::MetadataReadError).With("id", id);
            parent.GetSubitemIds().push_back(id);
            const auto item = input.GetItem(parent.GetId())->FindSubitem(id);
            parents.push_back(add(std::make_unique<OutputItemFromInput>(
                archive, id, parent.GetId(), StoredItem(input, {id, item->GetRawPosition()}))));
        }
    }
    metadata.DoMetadataTree(copies);
    // Only what that session has lost. All else is deleted once the new one has ended.
    metadata.DoInvalidateItems(input.GetLastCompleteItemId() + 1);
    metadata.DoSynchro(input.GetLastItemId());
}

}  // namespace ArchiveApi
