/*
 * Extends a known actual uid down by one level; the result for an item can serve as the parent for
 * its children.
 */
#include "archive/items/readers/propagate_actual_uid.h"

#include "archive/items/readers/item_reference.h"
#include "io/paths/path_builder.h"

namespace VizOdiziv {

std::optional<ItemUid> PropagateActualUid(const ItemReader& item,
                                          const std::optional<ItemUid>& parent) {
    const auto uid = ReadActualUid(item);
    if (uid || !parent) return uid;
    const ItemUid own = item.GetUid();
    // The backup time is the parent's, not the item's, since the path continues the parent's.
    return ItemUid{PathBuilder(parent->FullPath).GetChildPath(own.FullPath), own.ItemType,
                   parent->BackupTime};
}

}  // namespace VizOdiziv
