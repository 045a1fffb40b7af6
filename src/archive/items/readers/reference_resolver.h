#pragma once

#include "archive/items/item_reader.h"

namespace VizOdiziv {

class ItemByUidFinder;
class PropertyNameEncoder;

// What the storages of an open archive share: it finds the items that references name, in all of
// them, and holds the names of encoded properties. Any thread may use it.
class LinkResolver {
public:
    // The session keeps the finder and the root: both hold readers, and these hold the resolver.
    explicit LinkResolver(const std::shared_ptr<ItemByUidFinder>& finder);

    // Null when there is no such item. Throws ItemNotResolved once the session is closed, or before
    // the root is set.
    std::shared_ptr<ItemReader> Find(const ItemUid& uid) const;

    // The item as a reference in a backup of that time shows it. Throws ItemNotResolved without
    // one.
    std::shared_ptr<ItemReader> Resolve(const ItemUid& uid, int64_t backup_time) const;

    // The root of all storages together, set once, before anybody reads.
    void SetRoot(const std::shared_ptr<ItemReader>& root) { root_ = root; }
    std::shared_ptr<ItemReader> GetRoot() const { return root_.lock(); }

    const std::shared_ptr<PropertyNameEncoder>& GetPropertyNameEncoder() const { return encoder_; }

private:
    const std::weak_ptr<ItemByUidFinder> finder_;
    const std::shared_ptr<PropertyNameEncoder> encoder_;
    std::weak_ptr<ItemReader> root_;
};

}  // namespace VizOdiziv
