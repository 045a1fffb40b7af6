#pragma once

#include <mutex>

#include "archive/items/item_reader.h"
#include "io/generic_cache.h"

namespace VizOdiziv {

// Finds items by their whole paths, from the deepest folder that it has open already. Any thread
// may use it. It keeps the readers of folders open until Clear.
class ItemByUidFinder {
public:
    // Null when a part of the path doesn't exist below the root. The items below one with an
    // "ActualUid" carry theirs. An empty path is the root.
    std::shared_ptr<ItemReader> Find(const std::shared_ptr<ItemReader>& root, const ItemUid& uid);

    void Clear();

private:
    // Long paths that begin alike mostly differ in length, which is quicker to compare.
    struct Key : ItemUid {
        bool operator<(const Key& other) const {
            const size_t length = FullPath.size(), other_length = other.FullPath.size();
            return length != other_length ? length < other_length : ItemUid::operator<=>(other) < 0;
        }
    };
    struct Entry {
        std::shared_ptr<ItemReader> reader;
        Key parent;  // the key of the folder above; without a path below the root
    };
    struct Caches {
        // Folders that held what was asked for, and those above them.
        GenericCache<Key, Entry, LruPolicy> parents{1000};
        GenericCache<Key, Entry, LfuPolicy> ancestors{3000};
    };

    std::optional<Entry> FindEntry(const Key& key);
    std::shared_ptr<ItemReader> FindFolder(const Key& key, bool is_parent);
    void Put(const Key& key, Entry entry, bool is_parent);

    std::mutex mutex_;  // not held while an item is read or freed: both may wait for the storage
    std::unique_ptr<Caches> caches_ = std::make_unique<Caches>();
};

}  // namespace VizOdiziv
