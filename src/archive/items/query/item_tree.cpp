/*
 * Decides whether an item passes a filter; without a predicate it does, and its properties are not
 * even gathered.
 */
#include "archive/items/query/item_tree.h"

#include "archive/items/query/evaluate_predicate.h"
#include "archive/items/readers/item_reference.h"

namespace VizOdiziv {

bool DataFilter::operator()(const DataReader& item) const {
    if (!predicate_) return true;
    return EvaluatePredicate(*predicate_, GatherItemProperties(item, ranks_));
}

}  // namespace VizOdiziv
