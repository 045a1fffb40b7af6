/*
 * Refuses the optional operations: a storage that leaves one of these four as it is throws
 * OperationNotSupported when it is called, and its other operations stay usable.
 */
#include "archive/items/item_storage.h"

#include "archive/items/messages.h"
#include "core/common/error.h"

namespace VizOdiziv {

void ItemStorageReader::CheckItems(const DeletionPlan&) {
    throw Common::Error(Messages::OperationNotSupported);
}

void ItemStorageReader::Check() { throw Common::Error(Messages::OperationNotSupported); }

void ItemStorageReader::ReplicateItems(const std::vector<ItemUid>&) {
    throw Common::Error(Messages::OperationNotSupported);
}

void ItemStorageWriter::DeleteArchive() { throw Common::Error(Messages::OperationNotSupported); }

}  // namespace VizOdiziv
