#pragma once

#include "archive/items/query/item_query.h"

namespace VizOdiziv {

// Throws the first fault in the structure of a selection, which may come from a peer: no query, an
// unknown traversal, a predicate without operand or an attribute without name. What runs queries
// relies on it.
void ValidateItemSelection(const ItemSelection& selection);

}  // namespace VizOdiziv
