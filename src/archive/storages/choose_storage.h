#pragma once

#include "archive/items/item_storage.h"

namespace VizOdiziv {

// For the archives of the agent: "Archive2" in the cloud and where the mode asks for it, elsewhere
// "SqliteRanked" and "Incremental".
std::shared_ptr<StorageFactory> CreateStandardStorageFactory();

// The storages of the first, and those of the second whose names are new: two of one kind would
// write the same streams.
std::shared_ptr<StorageFactory> CreateCompositeStorageFactory(
    std::shared_ptr<StorageFactory> first, std::shared_ptr<StorageFactory> second);

}  // namespace VizOdiziv
