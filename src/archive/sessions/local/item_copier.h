#pragma once

#include "archive/items/item_writer.h"
#include "archive/items/open_parameters.h"
#include "archive/items/readers/reference_resolver.h"
#include "tasks/canceller.h"

namespace VizOdiziv {

// Copies items from earlier backups of the archive, each compressed and encrypted as its backup
// was, into one new backup. One thread at a time.
class ItemDataCopier {
public:
    // Properties of the new backup, as they are written. Its "ArchiveSessionInfo" tells how it
    // stores its blobs; until it comes, the write options do. Throws when it contradicts what other
    // calls have relied on.
    virtual void NoteProperties(const PropertyTree& properties) = 0;

    // Whether the new backup stores its blobs as that one does, so that it can have the same. One
    // that doesn't tell how its blobs are stored counts as alike.
    virtual bool IsStoredAlike(int64_t backup_time) = 0;

    // The properties and blobs of one item. Where the write options protect the archive, nothing
    // that was encrypted is written in plain: ItemNotResolved.
    virtual void Copy(const ItemUid& uid, const std::shared_ptr<DataReader>& source,
                      const std::shared_ptr<ItemWriter>& target) = 0;

    virtual ~ItemDataCopier() = default;
};

// The parameters have write options.
std::shared_ptr<ItemDataCopier> CreateBlobAdaptingItemCopier(
    std::shared_ptr<LinkResolver> resolver, const ArchiveOpenParameters& parameters);

// Copies an item that a reference has led to, with all that is below it. The copies belong to the
// new backup, as their uids say; those of the originals tell how the data is stored. Throws
// ItemNotResolved when an item is found again below itself.
void DeepCloneItems(const std::shared_ptr<ItemReader>& source, ItemWriter& parent,
                    ItemDataCopier& copier, SelfCanceller& canceller);

}  // namespace VizOdiziv
