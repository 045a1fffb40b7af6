#pragma once

#include "archive/items/item_storage.h"

namespace VizOdiziv {

// Asks the reader for the item's name, rank, properties and list of blobs when they are needed
// first, and remembers them. Children and blobs come from the reader as they are.
std::shared_ptr<ItemReader> CreateCachingItemReader(std::shared_ptr<ItemReader> reader);

// Does so for all items of the storage, and remembers the version of the archive.
std::shared_ptr<ItemStorageReader> CreateCachingItemStorageReader(
    std::shared_ptr<ItemStorageReader> reader);

}  // namespace VizOdiziv
