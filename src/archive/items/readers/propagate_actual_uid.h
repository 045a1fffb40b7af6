#pragma once

#include "archive/items/item_reader.h"

namespace VizOdiziv {

// The "ActualUid" of an item: its own or, where it has none, the one of its parent with the item's
// name added to the path, and the item's type. Nothing when there is neither.
std::optional<ItemUid> PropagateActualUid(const ItemReader& item,
                                          const std::optional<ItemUid>& parent);

}  // namespace VizOdiziv
