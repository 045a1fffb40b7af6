#pragma once

#include "archive/items/item_reader.h"

// What the computed properties of an item, those of rank 0x10000, say about references. They are
// followed in reference_resolver.h.
namespace VizOdiziv {

// "ActualUid": the item, by its whole path, that is seen here in another place.
void SetActualUid(const ItemUid& uid, PropertyTree& properties);

// Nothing, or RequiredPropertyMissing from GetActualUid, when there is none. All throw when it is
// damaged.
std::optional<ItemUid> FindActualUid(const PropertyTree& properties);
std::optional<ItemUid> ReadActualUid(const DataReader& item);
ItemUid GetActualUid(const PropertyTree& properties);

// The "ActualUid" of an item: its own or, where it has none, the one of its parent with the item's
// name added to the path, and the item's type. Nothing when there is neither.
std::optional<ItemUid> PropagateActualUid(const ItemReader& item,
                                          const std::optional<ItemUid>& parent);

// "IsReference": the item was reached by a reference.
void MarkAsReference(PropertyTree& properties);
bool IsReference(const PropertyTree& properties);

// "Chain": the number of the chain that holds the backup.
void SetChain(uint64_t chain, PropertyTree& properties);

}  // namespace VizOdiziv
