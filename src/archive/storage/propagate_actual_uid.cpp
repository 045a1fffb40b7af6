/*
 * Gives an item its own actual uid or, if it has none, its parent's with the item's path appended;
 * without either there is none.
 */
#include "archive/storage/propagate_actual_uid.h"

#include "archive/storage/item_reference.h"
#include "io/path_builder.h"

namespace VizOdiziv {

std::optional<ItemUid> PropagateActualUid(const ItemReader& item,
                                          const std::optional<ItemUid>& parent) {
    auto uid = ReadActualUid(item);
    if (uid || !parent) return uid;
    uid = parent;
    uid->FullPath = PathBuilder(parent->FullPath).GetChildPath(item.GetUid().FullPath);
    return uid;
}

}  // namespace VizOdiziv
