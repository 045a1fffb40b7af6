#include "archive/items/query/evaluate_predicate.h"

#include <algorithm>

#include "core/text/string_utils.h"
#include "core/text/wildcards.h"

namespace VizOdiziv {
namespace {

// A Greek sigma has another lower case at the end of a word, and where a pattern ends one, the text
// may go on.
Common::String ToComparable(const Common::String& text) {
    Common::String comparable = Common::ToLower(text);
    std::ranges::replace(comparable, u'\u03C2', u'\u03C3');
    return comparable;
}

struct PredicateChecker {
    const PropertyTree& properties;

    bool operator()(const AndPredicateNode& node) const {
        return EvaluatePredicate(*node.Left, properties) &&
               EvaluatePredicate(*node.Right, properties);
    }
    bool operator()(const OrPredicateNode& node) const {
        return EvaluatePredicate(*node.Left, properties) ||
               EvaluatePredicate(*node.Right, properties);
    }
    bool operator()(const NotPredicateNode& node) const {
        return !EvaluatePredicate(*node.Operand, properties);
    }
    bool operator()(const AttributeLessPredicateNode& node) const {
        return GetTreeProperty<uint64_t>(properties, node.Attribute) < node.Value;
    }
    bool operator()(const AttributeGreaterPredicateNode& node) const {
        return GetTreeProperty<uint64_t>(properties, node.Attribute) > node.Value;
    }
    bool operator()(const AttributeEqualsPredicateNode& node) const {
        return AreEqualPropertyValues(GetTreeProperty(properties, node.Attribute), node.Value);
    }
    bool operator()(const AttributeInPredicateNode& node) const {
        const PropertyValueType& value = GetTreeProperty(properties, node.Attribute);
        return std::ranges::any_of(node.Values, [&](const PropertyValueType& accepted) {
            return AreEqualPropertyValues(value, accepted);
        });
    }
    bool operator()(const AttributeLikePredicateNode& node) const {
        const auto text = GetTreeProperty<Common::String>(properties, node.Attribute);
        if (node.CaseSensitive) return Common::MatchPattern(node.Pattern, text);
        return Common::MatchPattern(ToComparable(node.Pattern), ToComparable(text));
    }
    bool operator()(const AttributeExistsPredicateNode& node) const {
        return properties.contains(node.Attribute);
    }
};

}  // namespace

bool EvaluatePredicate(const PredicateNode& predicate, const PropertyTree& properties) {
    return std::visit(PredicateChecker{properties}, predicate);
}

bool HasAttribute(const PredicateNode& predicate, std::string_view name) {
    const auto check = [&](const auto& node) {
        if constexpr (requires { node.Left; })
            return HasAttribute(*node.Left, name) || HasAttribute(*node.Right, name);
        else if constexpr (requires { node.Operand; })
            return HasAttribute(*node.Operand, name);
        else
            return node.Attribute == name;
    };
    return std::visit(check, predicate);
}

}  // namespace VizOdiziv
