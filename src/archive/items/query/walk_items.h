#pragma once

#include "archive/items/query/visited_item.h"
#include "archive/items/readers/item_by_uid_finder.h"
#include "tasks/canceller.h"

namespace VizOdiziv {

// The items below the root that a valid query visits, read while the caller walks: its What clause,
// traversal filter, order by path and depth are done here, the rest is the caller's. None without a
// root, or where the start item is missing or of a rank that the options exclude. A query for the
// start item alone throws TreeEmpty when the traversal filter hides it.
std::unique_ptr<ItemNodeEnumerator> SelectItems(ItemByUidFinder& finder,
                                                const std::shared_ptr<ItemReader>& root,
                                                const ItemQuery& query,
                                                const SelectionOptions& options,
                                                std::shared_ptr<SelfCanceller> canceller);

// The items that pass a DataFilter; all of them without a predicate.
std::unique_ptr<ItemNodeEnumerator> ApplyWhereFilter(
    std::unique_ptr<ItemNodeEnumerator> items, const Predicate& predicate,
    const std::optional<std::set<uint32_t>>& ranks);

}  // namespace VizOdiziv
