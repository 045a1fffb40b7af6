#include "archive/items/readers/propagate_actual_uid.h"

#include "archive/items/readers/item_reference.h"
#include "io/paths/path_builder.h"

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
