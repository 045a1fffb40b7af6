/*
 * Encodes item queries with their predicates, sort rules and commands, and reads them back. Most
 * types have one VisitFields for both directions: the record is const when it is written and
 * mutable when it is read. Variants, predicate nodes and operands have a WriteFields and a
 * ReadFields instead, and the two must change together. Predicates are trees, so these functions
 * call one another through the operands until they reach nodes that have none.
 */
#include "archive/sessions/remote/query_encoding.h"

#include "archive/sessions/remote/messages.h"
#include "serialization/messages.h"

namespace VizOdiziv {

using Serialization::FlatDeserializer;
using Serialization::FlatSerializer;
using Serialization::Is;
using Serialization::ReadField;
using Serialization::WriteField;

// A record whose only field, 1, is the value.
template <class Value>
struct Clause {
    Value& value;

    static void VisitFields(auto& record, auto&& field) { field(1, record.value); }
};

// A predicate that has to be there. Without this one it is an optional value.
template <class Value>
struct Operand {
    Value& predicate;
};

void VisitFields(Is<AndPredicateNode, OrPredicateNode> auto& node, auto&& field) {
    // From a const node this deduces Operand<const Predicate>, from a mutable one
    // Operand<Predicate>; that is how the writing or the reading overload below gets chosen.
    field(1, Operand{node.Left});
    field(2, Operand{node.Right});
}
void VisitFields(Is<NotPredicateNode> auto& node, auto&& field) { field(1, Operand{node.Operand}); }
void VisitFields(Is<AttributeLessPredicateNode, AttributeGreaterPredicateNode,
                    AttributeEqualsPredicateNode> auto& node,
                 auto&& field) {
    field(1, node.Attribute);
    field(2, node.Value);
}
void VisitFields(Is<AttributeInPredicateNode> auto& node, auto&& field) {
    field(1, node.Attribute);
    field(2, node.Values);
}
void VisitFields(Is<AttributeLikePredicateNode> auto& node, auto&& field) {
    field(1, node.Attribute);
    field(2, node.Pattern);
    field(3, node.CaseSensitive);
}
void VisitFields(Is<AttributeExistsPredicateNode, SumCommand> auto& record, auto&& field) {
    field(1, record.Attribute);
}
// Nothing to list: the kind number that the variant writes says it all.
void VisitFields(Is<CountCommand, IsEmptyCommand> auto&, auto&&) {}

void VisitFields(Is<ByPathSortRule> auto& rule, auto&& field) { field(1, rule.Ascending); }
void VisitFields(Is<SortAttribute> auto& attribute, auto&& field) {
    field(1, attribute.Name);
    field(2, attribute.Ascending);
}

void VisitFields(Is<WhatClause> auto& what, auto&& field) {
    field(1, what.BackupTime);
    field(2, what.Path);
    field(3, what.Traversal);
    field(4, what.HiddenAttributes);
    field(5, what.StopAtReferences);
}
void VisitFields(Is<WhereClause> auto& where, auto&& field) {
    field(1, where.ItemFilter);
    field(2, where.TraversalFilter);
}
void VisitFields(Is<LimitClause> auto& limit, auto&& field) {
    field(1, limit.Offset);
    field(2, limit.Count);
}
void VisitFields(Is<ItemQuery> auto& query, auto&& field) {
    field(1, query.What);
    field(2, query.Where);
    field(3, Clause{query.Sort});
    field(4, Clause{query.Aggregate});
    field(5, query.Limit);
    field(6, query.AdditionalParameters);
}
void VisitFields(Is<SelectionOptions> auto& options, auto&& field) {
    field(1, options.PropertyRanks);
    field(2, options.ItemRanks);
    field(3, options.Parameters);
}
void VisitFields(Is<ItemSelection> auto& selection, auto&& field) {
    field(1, selection.Queries);
    field(2, selection.Options);
}

// A variant is the number of its kind, from 1 on, and its value.
template <class... Kinds>
void WriteFields(FlatSerializer& to, const std::variant<Kinds...>& variant) {
    // The number comes from the position in the variant's type list, so a kind inserted before
    // others, or moved, would change what existing numbers mean. New kinds belong at the end.
    to.WriteUInt8(1, variant.index() + 1);
    std::visit([&](const auto& value) { WriteField(to, 2, value); }, variant);
}

// Tries the kinds in their order until the count reaches the number read. For 2, the first try
// makes known 1 and fails, the second makes it 2, puts a default value of that kind into the
// variant, reads into it and ends the search. 0 matches nothing, as counting starts at 1, and
// neither does a number beyond the last kind; both throw.
template <class... Kinds>
void ReadFields(FlatDeserializer& from, std::variant<Kinds...>& variant) {
    const uint8_t kind = from.ReadUInt8(1);
    uint8_t known = 0;
    const auto read = [&]<class Kind>(std::type_identity<Kind>) {
        if (++known != kind) return false;
        ReadField(from, 2, variant.template emplace<Kind>());
        return true;
    };
    if (!(read(std::type_identity<Kinds>()) || ...))
        throw Common::Error(Messages::UnsupportedType, kind);
}

// The rule adds no level of its own: its attributes are written straight into the record that
// stands for it.
void WriteFields(FlatSerializer& to, const ByAttributesSortRule& rule) {
    WriteFields(to, rule.Attributes);
}
void ReadFields(FlatDeserializer& from, ByAttributesSortRule& rule) {
    ReadFields(from, rule.Attributes);
}

void WriteFields(FlatSerializer& to, const PredicateNode& node) {
    // The cast selects the template for variants. Without it the call would resolve to this
    // overload again and recurse without end.
    WriteFields(to, static_cast<const PredicateVariant&>(node));
}
void ReadFields(FlatDeserializer& from, PredicateNode& node) {
    ReadFields(from, static_cast<PredicateVariant&>(node));
}

void WriteFields(FlatSerializer& to, const Operand<const Predicate>& operand) {
    // An empty operand is refused here, because its field has no way to say that the predicate is
    // absent.
    if (!operand.predicate) throw Common::Error(Messages::PredicateUninitialized);
    WriteFields(to, *operand.predicate);
}
// Each operand gets a new node, so an AND of two comparisons comes through here twice. The
// predicate is set only after its whole subtree has been read; when that throws, it stays as it
// was.
void ReadFields(FlatDeserializer& from, Operand<Predicate>& operand) {
    auto node = std::make_shared<PredicateNode>();
    ReadFields(from, *node);
    operand.predicate = std::move(node);
}

void WriteFields(FlatSerializer& to, const ItemSelection& selection) {
    // Qualified for the general writer, which uses VisitFields; unqualified, the call would come
    // back here. The same goes for reading below.
    Serialization::WriteFields<ItemSelection>(to, selection);
}
void ReadFields(FlatDeserializer& from, ItemSelection& selection) {
    Serialization::ReadFields<ItemSelection>(from, selection);
}

}  // namespace VizOdiziv
