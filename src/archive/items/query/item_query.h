#pragma once

#include <memory>
#include <set>

#include "archive/items/item_uid.h"
#include "archive/items/property_tree.h"

// A question to an archive: which items, in which order, how many.
//
//     ItemQuery query;
//     query.What.Path = u"Session/disk";
//     query.Where.ItemFilter = MakeAttributeGreaterPredicate("Size", 1000);
//     query.Limit.Count = 100;
//     auto items = session.SelectItems({.Queries = {query}});
namespace VizOdiziv {

// A condition on the properties of an item. Nodes never change, so queries and threads share them.
struct PredicateNode;
using Predicate = std::shared_ptr<const PredicateNode>;

struct AndPredicateNode {
    Predicate Left, Right;
};
struct OrPredicateNode {
    Predicate Left, Right;
};
struct NotPredicateNode {
    Predicate Operand;
};
struct AttributeLessPredicateNode {  // as a number, like the next one
    std::string Attribute;
    uint64_t Value = 0;
};
struct AttributeGreaterPredicateNode {
    std::string Attribute;
    uint64_t Value = 0;
};
struct AttributeEqualsPredicateNode {
    std::string Attribute;
    PropertyValueType Value;
};
struct AttributeInPredicateNode {
    std::string Attribute;
    std::vector<PropertyValueType> Values;  // as MakeAttributeInPredicate leaves them
};
struct AttributeLikePredicateNode {
    std::string Attribute;
    Common::String Pattern;  // of core/text/wildcards.h
    bool CaseSensitive = false;
};
struct AttributeExistsPredicateNode {
    std::string Attribute;
};

// Here and in the variants below, the index of each kind, plus one, is its number in messages. So
// new ones go to the end.
using PredicateVariant = std::variant<AndPredicateNode, OrPredicateNode, NotPredicateNode,
                                      AttributeLessPredicateNode, AttributeGreaterPredicateNode,
                                      AttributeEqualsPredicateNode, AttributeInPredicateNode,
                                      AttributeLikePredicateNode, AttributeExistsPredicateNode>;
struct PredicateNode : PredicateVariant {
    using PredicateVariant::PredicateVariant;
};

Predicate MakeAndPredicate(Predicate left, Predicate right);
Predicate MakeOrPredicate(Predicate left, Predicate right);
Predicate MakeNotPredicate(Predicate operand);
Predicate MakeAttributeLessPredicate(std::string name, uint64_t value);
Predicate MakeAttributeGreaterPredicate(std::string name, uint64_t value);
Predicate MakeAttributeEqualsPredicate(std::string name, PropertyValueType value);
Predicate MakeAttributeInRangePredicate(const std::string& name, uint64_t low, uint64_t high);
Predicate MakeItemTypePredicate(uint32_t item_type);

// Puts the values in their order and drops those that equal another.
Predicate MakeAttributeInPredicate(std::string name, std::vector<PropertyValueType> values);

// Which items below the start a query visits. Others come from peers, and are refused.
enum class TraversalKind : uint32_t {
    Subtree = 0,      // every item before its children, the start too unless it is the root
    Children = 1,     // one level
    Item = 2,         // the start alone
    Descendants = 3,  // the subtree without the start
};

struct WhatClause {
    std::optional<int64_t> BackupTime = {};  // of the start item
    Common::String Path = {};                // of the start item; empty is the root
    TraversalKind Traversal = TraversalKind::Subtree;
    std::optional<std::set<std::string>> HiddenAttributes = {};  // left out of all results
    bool StopAtReferences = false;  // references are listed, but not entered
};

struct WhereClause {                 // null lets all items pass
    Predicate ItemFilter = {};       // of the items that were visited
    Predicate TraversalFilter = {};  // hides an item and all that is below it
};

struct ByPathSortRule {  // the children of each item by their paths
    bool Ascending = true;
};
struct SortAttribute {
    std::string Name;
    bool Ascending = true;
};
struct ByAttributesSortRule {  // all results; the first attribute that differs decides
    std::vector<SortAttribute> Attributes;
};
using SortRule = std::variant<ByPathSortRule, ByAttributesSortRule>;
using SortClause = std::optional<SortRule>;

// In place of the items the query gives one result, with the property "AggregationResult".
struct CountCommand {};
struct SumCommand {
    std::string Attribute;
};
struct IsEmptyCommand {};
using AggregateCommand = std::variant<CountCommand, SumCommand, IsEmptyCommand>;
using AggregateClause = std::optional<AggregateCommand>;

struct LimitClause {
    uint32_t Offset = 0;
    std::optional<uint32_t> Count = {};
};

struct ItemQuery {
    WhatClause What = {};
    WhereClause Where = {};
    SortClause Sort = {};
    AggregateClause Aggregate = {};
    LimitClause Limit = {};

    // "TopDownVisitingDepth": how many levels a subtree has. Only peers can leave the tree out, and
    // are refused.
    std::optional<PropertyTree> AdditionalParameters = PropertyTree();
};

struct SelectionOptions {
    // The ranks whose properties the queries look at, and the results carry; else all.
    std::optional<std::set<uint32_t>> PropertyRanks = {};

    // The ranks of the items that the queries see; all without any, and in a query that starts at
    // the root.
    std::optional<std::set<uint32_t>> ItemRanks = {};

    // "NonCachingItemsCursor": only the items of the last frame stay open for blobs.
    std::optional<PropertyTree> Parameters = {};
};

// The results of the queries come one query after the other.
struct ItemSelection {
    std::vector<ItemQuery> Queries;
    SelectionOptions Options = {};
};

// The item of one backup. Those without the property "BackupId" are found by their time alone.
ItemQuery MakeSessionByBackupTimeQuery(int64_t backup_time);
ItemQuery MakeSessionByBackupIdQuery(const Common::Guid& backup_id);

// Limits a selection to items of backups: to rank 0, with the properties of rank 258 or, where the
// archive keeps them there, 0.
void SetSessionPropertyRanks(ItemSelection& selection, bool is_rank_0);

bool IsNonCachingItemsCursor(const SelectionOptions& options);
std::optional<uint32_t> GetTopDownVisitingDepth(const PropertyTree& additional_parameters);

}  // namespace VizOdiziv
