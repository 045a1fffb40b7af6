#pragma once

#include "archive/items/item_reader.h"

// What the computed properties of an item, those of rank 0x10000, say about references, and all
// properties of an item together.
namespace VizOdiziv {

// "ActualUid": the item, by its whole path, that is seen here in another place.
void SetActualUid(const ItemUid& uid, PropertyTree& properties);

// Nothing, or RequiredPropertyMissing from GetActualUid, when there is none. All throw when it is
// damaged.
std::optional<ItemUid> FindActualUid(const PropertyTree& properties);
std::optional<ItemUid> ReadActualUid(const DataReader& item);
ItemUid GetActualUid(const PropertyTree& properties);

// "IsReference": the item was reached by a reference.
void MarkAsReference(PropertyTree& properties);
bool IsReference(const PropertyTree& properties);

// "Chain": the number of the chain that holds the backup.
void SetChain(uint64_t chain, PropertyTree& properties);

// The properties of the ranks that the item has, or of all without any set of ranks. In one tree
// the rank that is read first wins: the lowest, or the first in the reader's own list.
PropertyTree GatherItemProperties(const DataReader& item,
                                  const std::optional<std::set<uint32_t>>& ranks);
PropertySets GatherItemPropertiesByRank(const DataReader& item,
                                        const std::optional<std::set<uint32_t>>& ranks);

}  // namespace VizOdiziv
