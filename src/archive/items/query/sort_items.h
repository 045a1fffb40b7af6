#pragma once

#include "archive/items/query/visited_item.h"

namespace VizOdiziv {

// Reads all items at once and gives them in the order of the clause's attributes: those of the
// ranks, or of all without any set of ranks. property_tree.h compares their values. An item without
// an attribute goes after those that have it, in a descending order before them. Equal items stay
// in their order. The caller takes the first `count`, and what goes behind them isn't kept. Without
// a clause, or with one by path, the items come back as they are.
std::unique_ptr<ItemNodeEnumerator> ApplyAttributeSorting(
    std::unique_ptr<ItemNodeEnumerator> items, const SortClause& clause,
    const std::optional<std::set<uint32_t>>& ranks, uint64_t count);

}  // namespace VizOdiziv
