#pragma once

#include "archive/items/query/visited_item.h"

namespace VizOdiziv {

// Reads the items at once and gives one item in their place, with an empty path and nothing but the
// property "AggregationResult" of rank 0x10000. A sum reads the attribute from the ranks, or from
// all without any set of ranks, and throws where an item has no such number. Without a clause the
// items come back as they are.
std::unique_ptr<ItemNodeEnumerator> ApplyAggregation(
    std::unique_ptr<ItemNodeEnumerator> items, const AggregateClause& clause,
    const std::optional<std::set<uint32_t>>& ranks);

}  // namespace VizOdiziv
