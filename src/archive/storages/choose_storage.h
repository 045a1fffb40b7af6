#pragma once

#include "archive/items/item_storage.h"

namespace VizOdiziv {

// For the archives of the agent: "Archive2" in the cloud and where the mode has
// MODE_FLAG_NEW_FORMAT, elsewhere "SqliteRanked" and "Incremental". Callers know which; nobody
// looks at the archive.
std::shared_ptr<StorageFactory> CreateStandardStorageFactory();

// The storages of the first, and those of the second whose names are new: two of one kind would
// write the same streams.
std::shared_ptr<StorageFactory> CreateCompositeStorageFactory(
    std::shared_ptr<StorageFactory> first, std::shared_ptr<StorageFactory> second);

}  // namespace VizOdiziv
