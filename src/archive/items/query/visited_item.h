#pragma once

#include "archive/items/item_reader.h"
#include "archive/items/query/evaluate_predicate.h"
#include "io/paths/item_path.h"

namespace VizOdiziv {

// An item that a query has come to.
struct ItemNodeData {
    std::shared_ptr<ItemReader> Reader;         // with what the query adds to the item, and hides
    std::shared_ptr<const PathBuilder> Parent;  // the way to the item above; null above the root

    // With the path on which the query came to it. Most items of a long list are not asked for it.
    ItemUid GetUid() const {
        ItemUid uid = Reader->GetUid();
        uid.FullPath = Parent ? Parent->GetChildPath(uid.FullPath) : Common::String();
        return uid;
    }
};
using ItemNodeEnumerator = DataEnumerator<ItemNodeData>;

// Accepts the items whose properties satisfy the predicate, and all when that is null. It looks at
// the properties of the ranks, or at all without any set of ranks; of two ranks with the same
// property the first one counts. Items without an "ItemType" or "BackupTime" have that of their
// uid.
class DataFilter {
public:
    DataFilter(Predicate predicate, std::optional<std::set<uint32_t>> ranks)
        : predicate_(std::move(predicate)),
          ranks_(std::move(ranks)),
          needs_uid_(predicate_ && (HasAttribute(*predicate_, "ItemType") ||
                                    HasAttribute(*predicate_, "BackupTime"))) {}

    bool operator()(const ItemReader& item) const {
        if (!predicate_) return true;
        PropertyTree properties = GatherItemProperties(item, ranks_);
        if (needs_uid_) {
            const ItemUid uid = item.GetUid();
            properties.try_emplace("ItemType", uint64_t{uid.ItemType});
            properties.try_emplace("BackupTime", static_cast<uint64_t>(uid.BackupTime));
        }
        return EvaluatePredicate(*predicate_, properties);
    }
    bool operator()(const ItemNodeData& item) const { return (*this)(*item.Reader); }

private:
    Predicate predicate_;
    std::optional<std::set<uint32_t>> ranks_;
    bool needs_uid_;
};

}  // namespace VizOdiziv
