/*
 * Tests an item's gathered properties against a predicate; without a predicate every item passes
 * and nothing is gathered.
 */
#include "archive/query/item_tree.h"

#include "archive/query/evaluate_predicate.h"
#include "archive/storage/item_reference.h"

namespace VizOdiziv {

bool DataFilter::operator()(const DataReader& item) const {
    if (!predicate_) return true;
    return EvaluatePredicate(*predicate_, GatherItemProperties(item, ranks_));
}

}  // namespace VizOdiziv
