#pragma once

#include "archive/format/item.h"
#include "archive/items/item_reader.h"

namespace VizOdiziv {

// The archive's item behind a reader of this storage, or behind readers that change what it shows.
// Null for other storages' readers, and for the root.
std::shared_ptr<ArchiveApi::Item> TryGetArchive2Item(const std::shared_ptr<ItemReader>& reader);

}  // namespace VizOdiziv
