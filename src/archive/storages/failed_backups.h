#pragma once

#include "archive/items/item_storage.h"

// A backup that failed leaves its item in the storage: dirty, since its writer did not come to an
// end, or without information on how it was made. Masks are sets of FailedBackups.
namespace VizOdiziv {

constexpr char kItemDirtyStateProperty[] = "ItemDirtyState";  // false once the item is complete

// The storage says so or, if it doesn't know, the item never got its size.
bool IsItemDirty(const ItemReader& item);

// Whether a child of the root is shown. Without a mask all are. Nothing for one that can't be read:
// nobody knows that it failed.
std::optional<bool> IsSessionVisible(const ItemReader& backup, std::optional<uint32_t> shown_mask);

// Such a backup, without properties, so that it can stand in a list. Reading them tells the damage.
std::shared_ptr<ItemReader> CreateUnreadableBackupItemReader(std::shared_ptr<ItemReader> backup);

// The item and all below it as complete ones, for storages that can't tell.
std::shared_ptr<ItemReader> CreateAlwaysCleanItemReader(std::shared_ptr<ItemReader> item);

// A complete item, without the dirty ones below it. What doesn't say that it is complete gets the
// property "ItemRecovered".
std::shared_ptr<ItemReader> CreateDirtyChildrenFilteringItemReader(
    std::shared_ptr<ItemReader> item);

// Deletes the failed backups of a storage, except those that share their chain or their time with a
// sound one. A failure is only traced.
void TryRemoveFailedBackups(ItemStorageReader& reader, ItemStorageWriter& writer,
                            const std::shared_ptr<LinkResolver>& resolver, uint32_t removed_mask);

}  // namespace VizOdiziv
