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
    using Parents = GenericCache<ItemUid, Entry, LruPolicy>;
    using Ancestors = GenericCache<ItemUid, Entry, LfuPolicy>;

    std::shared_ptr<ItemReader> FindItem(const ItemUid& key);
    std::shared_ptr<ItemReader> FindFolder(const ItemUid& key, bool is_parent);
    template <class Cache, class OtherCache>
    std::shared_ptr<ItemReader> FindIn(Cache& cache, OtherCache& other, const ItemUid& key);
    void TouchAncestors(const Entry& entry);
    void Put(const ItemUid& key, Entry entry, bool is_parent);

    std::mutex mutex_;          // not held while an item is read
    Parents parents_{30};       // folders that held what was asked for
    Ancestors ancestors_{100};  // those above them
};

}  // namespace VizOdiziv
