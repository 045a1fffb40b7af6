/*
 * Tests a DataReader on its gathered properties alone, without the values from the uid that the
 * ItemReader overload adds.
 */
#include "archive/items/query/visited_item.h"

#include "archive/items/query/evaluate_predicate.h"

namespace VizOdiziv {

bool DataFilter::operator()(const DataReader& item) const {
    if (!predicate_) return true;
    return EvaluatePredicate(*predicate_, GatherItemProperties(item, ranks_));
}

}  // namespace VizOdiziv
