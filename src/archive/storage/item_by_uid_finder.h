#pragma once

#include <mutex>

#include "archive/storage/item_reader.h"
#include "io/generic_cache.h"

namespace VizOdiziv {

// Finds items by their whole paths, from the deepest folder that it has open already. Any thread
// may use it. It keeps readers, and these may keep it, until Clear.
class ItemByUidFinder {
public:
    // Null when a part of the path doesn't exist below the root. The items below one with an
    // "ActualUid" carry theirs. An empty path is the root.
    std::shared_ptr<ItemReader> Find(const std::shared_ptr<ItemReader>& root, const ItemUid& uid);

    void Clear();

private:
    struct Entry {
        std::shared_ptr<ItemReader> reader;
        ItemUid parent;  // the key of the folder above; without a path below the root
    };

    std::mutex mutex_;  // not held while an item is read
    GenericCache<ItemUid, Entry, LfuPolicy> ancestors_{100};
    GenericCache<ItemUid, Entry> parents_{30};  // folders that held what was asked for
};

}  // namespace VizOdiziv
