/*
 * Walks the queries of a selection and throws a Common::Error at the first fault. A query is
 * checked in a fixed order: traversal kind, the two filters, sort clause, aggregate clause,
 * additional parameters. Filters are trees and are checked by recursion from the top, with the
 * operands of a node tested for null before they are followed.
 */
#include "archive/items/query/validate_query.h"

#include "archive/items/query/messages.h"
#include "core/common/error.h"

namespace VizOdiziv {
namespace {

void EnsurePredicateIsSet(const Predicate& predicate) {
    if (!predicate) throw Common::Error(Messages::PredicateMissing);
}

void ValidatePredicate(const PredicateNode& predicate) {
    std::visit(
        []<class Node>(const Node& node) {
            // The kind of node is told by its members: Left means two operands, Operand means one,
            // and a node with neither must have an Attribute. A new node type has to fit one of
            // these shapes.
            if constexpr (requires { node.Left; }) {
                EnsurePredicateIsSet(node.Left);
                EnsurePredicateIsSet(node.Right);
                ValidatePredicate(*node.Left);
                ValidatePredicate(*node.Right);
            } else if constexpr (requires { node.Operand; }) {
                EnsurePredicateIsSet(node.Operand);
                ValidatePredicate(*node.Operand);
            } else if (node.Attribute.empty()) {
                throw Common::Error(Messages::PredicateAttributeEmpty);
            }
        },
        predicate);
}

void ValidateSortClause(const SortClause& clause) {
    const auto* const rule = clause ? std::get_if<ByAttributesSortRule>(&*clause) : nullptr;
    if (!rule) return;
    if (rule->Attributes.empty()) throw Common::Error(Messages::SortAttributesMissing);
    for (const SortAttribute& attribute : rule->Attributes)
        if (attribute.Name.empty()) throw Common::Error(Messages::SortAttributeEmpty);
}

void ValidateAggregateClause(const AggregateClause& clause) {
    const auto* const sum = clause ? std::get_if<SumCommand>(&*clause) : nullptr;
    if (sum && sum->Attribute.empty()) throw Common::Error(Messages::AggregateAttributeEmpty);
}

void ValidateItemQuery(const ItemQuery& query) {
    // Compared as a number, because an enum can hold a value that no enumerator has. Kinds above
    // Descendants are refused, so it has to stay the highest.
    const auto traversal = static_cast<uint32_t>(query.What.Traversal);
    if (traversal > static_cast<uint32_t>(TraversalKind::Descendants))
        throw Common::Error(Messages::TraversalUnknown, traversal);
    // A filter may be missing as a whole; only a null inside a filter is a fault.
    for (const Predicate& filter : {query.Where.ItemFilter, query.Where.TraversalFilter})
        if (filter) ValidatePredicate(*filter);
    ValidateSortClause(query.Sort);
    ValidateAggregateClause(query.Aggregate);
    // GetLevels in walk_items.cpp dereferences the parameters and relies on this check.
    if (!query.AdditionalParameters) throw Common::Error(Messages::AdditionalParametersMissing);
}

}  // namespace

void ValidateItemSelection(const ItemSelection& selection) {
    if (selection.Queries.empty()) throw Common::Error(Messages::QueriesMissing);
    for (const ItemQuery& query : selection.Queries) ValidateItemQuery(query);
}

}  // namespace VizOdiziv
