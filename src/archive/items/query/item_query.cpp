/*
 * Builds the shared, immutable predicate trees and some ready-made queries, and reads two optional
 * parameters. The factories move their operands into a new node; a range and an item type need no
 * kind of their own, as they are put together from the others. The queries for one backup join
 * such predicates and rely on the left operand being evaluated first.
 */
#include "archive/items/query/item_query.h"

#include <algorithm>

#include "archive/items/backup_properties.h"

namespace VizOdiziv {
namespace {

template <class Node>
Predicate MakePredicate(Node node) {
    return std::make_shared<const PredicateNode>(std::move(node));
}

}  // namespace

Predicate MakeAndPredicate(Predicate left, Predicate right) {
    return MakePredicate(AndPredicateNode{std::move(left), std::move(right)});
}

Predicate MakeOrPredicate(Predicate left, Predicate right) {
    return MakePredicate(OrPredicateNode{std::move(left), std::move(right)});
}

Predicate MakeNotPredicate(Predicate operand) {
    return MakePredicate(NotPredicateNode{std::move(operand)});
}

Predicate MakeAttributeLessPredicate(std::string name, uint64_t value) {
    return MakePredicate(AttributeLessPredicateNode{std::move(name), value});
}

Predicate MakeAttributeGreaterPredicate(std::string name, uint64_t value) {
    return MakePredicate(AttributeGreaterPredicateNode{std::move(name), value});
}

Predicate MakeAttributeEqualsPredicate(std::string name, PropertyValueType value) {
    return MakePredicate(AttributeEqualsPredicateNode{std::move(name), std::move(value)});
}

// Both ends belong to the range: with 10 and 20, these two pass, while 9 and 21 each make one side
// of the OR true and so fail. With low above high nothing passes.
Predicate MakeAttributeInRangePredicate(const std::string& name, uint64_t low, uint64_t high) {
    return MakeNotPredicate(MakeOrPredicate(MakeAttributeLessPredicate(name, low),
                                            MakeAttributeGreaterPredicate(name, high)));
}

Predicate MakeItemTypePredicate(uint32_t item_type) {
    return MakeAttributeEqualsPredicate("ItemType", uint64_t{item_type});
}

Predicate MakeAttributeInPredicate(std::string name, std::vector<PropertyValueType> values) {
    // std::unique drops only equal neighbours, so sorting has to come first: 3, 1, 3 becomes 1, 3,
    // 3 and then 1, 3.
    std::stable_sort(values.begin(), values.end(), ComparePropertyValues);
    values.erase(std::unique(values.begin(), values.end(), AreEqualPropertyValues), values.end());
    return MakePredicate(AttributeInPredicateNode{std::move(name), std::move(values)});
}

ItemQuery MakeSessionByBackupTimeQuery(int64_t backup_time) {
    ItemQuery query;
    query.What.Path = kSessionItemName;
    query.What.BackupTime = backup_time;
    query.What.Traversal = TraversalKind::Item;
    query.Where.ItemFilter = MakeAndPredicate(
        MakeItemTypePredicate(kSessionItemType),
        MakeAttributeEqualsPredicate("BackupTime", static_cast<uint64_t>(backup_time)));
    return query;
}

ItemQuery MakeSessionByBackupIdQuery(const Common::Guid& backup_id) {
    ItemQuery query;
    query.What.Traversal = TraversalKind::Children;
    const Predicate is_backup = MakeItemTypePredicate(kSessionItemType);
    const Predicate has_id = MakePredicate(AttributeExistsPredicateNode{kBackupIdProperty});
    // The existence test must stand left of the comparison. For a backup without the property the
    // comparison would throw RequiredPropertyMissing, where it should just not match.
    query.Where.ItemFilter =
        MakeAndPredicate(MakeAndPredicate(is_backup, has_id),
                         MakeAttributeEqualsPredicate(kBackupIdProperty, backup_id));
    query.Limit.Count = 1;
    return query;
}

// Overwrites the ranks that the caller had set, and leaves Parameters as they are.
void SetSessionPropertyRanks(ItemSelection& selection, bool is_rank_0) {
    selection.Options.PropertyRanks = {is_rank_0 ? kBackupPropertiesRank : kClientBackupRank};
    selection.Options.ItemRanks = {kBackupPropertiesRank};
}

// Missing parameters and a missing entry both count as false.
bool IsNonCachingItemsCursor(const SelectionOptions& options) {
    return options.Parameters &&
           FindTreeProperty<bool>(*options.Parameters, "NonCachingItemsCursor").value_or(false);
}

std::optional<uint32_t> GetTopDownVisitingDepth(const PropertyTree& additional_parameters) {
    return FindTreeProperty<uint32_t>(additional_parameters, "TopDownVisitingDepth");
}

}  // namespace VizOdiziv
