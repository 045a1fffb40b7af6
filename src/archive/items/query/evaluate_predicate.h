#pragma once

#include "archive/items/query/item_query.h"

namespace VizOdiziv {

// Whether an item with these properties satisfies the predicate, which has been validated. Left
// operands come first, and a right one that can't change the result is not looked at. Throws
// RequiredPropertyMissing when an attribute is missing that is compared, and what its conversion
// throws.
bool EvaluatePredicate(const PredicateNode& predicate, const PropertyTree& properties);

// Whether it looks at an attribute of that name.
bool HasAttribute(const PredicateNode& predicate, std::string_view name);

}  // namespace VizOdiziv
