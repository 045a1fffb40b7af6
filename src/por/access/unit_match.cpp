#include "por/access/unit_match.h"

#include <string_view>
#include <unordered_map>

#include "core/text/wildcards.h"
#include "por/access/const_data_accessor.h"
#include "por/array_utils.h"
#include "por/compare_units.h"
#include "por/equal_units.h"
#include "por/for_each.h"
#include "por/module_error.h"
#include "por/traits_and_properties.h"

namespace Por {
namespace {

using Util::CompareUnits;
using Util::HasTraitWithValue;
using Util::IsSameKind;
using StringValue = View::ComplexValue<Common::String>;

template <class Value>
const Value& RequireOperand(const View::Unit& unit) {
    if (auto* value = Util::FindValue<const Value>(unit)) return *value;
    throw ModuleError(Messages::PatternStructureMismatch);
}

bool IsBetween(const View::Unit& source, const View::Unit& operand) {
    const ConstDataAccessor bounds(&operand);
    const View::Unit& to = bounds["To"].Get();
    const View::Unit& from = bounds["From"].Get();
    if (!IsSameKind(from, to)) throw ModuleError(Messages::RangeMismatch);
    return IsSameKind(source, to) && CompareUnits(source, from) != -1 &&
           CompareUnits(source, to) != 1;
}

bool IsLike(const View::Unit& source, const View::Unit& operand) {
    const Common::String& pattern = RequireOperand<StringValue>(operand).Get();
    const auto matches = [&](const View::Unit& unit) {
        auto* text = Util::FindValue<const StringValue>(unit);
        return text && Common::MatchLikePattern(text->Get(), pattern, u'%', u'_');
    };
    return Util::IsSearchable(source) ? AnyOf(GetArrayValue(source), matches) : matches(source);
}

bool IsDirectRelative(const View::Unit& source, const View::Unit& operand) {
    const Common::String& start = RequireOperand<StringValue>(operand).Get();
    auto* text = Util::FindValue<const StringValue>(source);
    return text && text->Get().starts_with(start);
}

bool HasIntersection(const View::Unit& source, const View::Unit& operand) {
    const auto& elements = RequireOperand<View::ArrayValue>(source);
    RequireOperand<View::ArrayValue>(operand);
    return AnyOf(elements, [&](const View::Unit& element) {
        return IsValueIncludedInArray(operand, element);
    });
}

bool MatchesAny(const View::Unit& source, const View::Unit& operand) {
    if (GetArraySize(operand) == 0) return true;
    return AnyOf(GetArrayValue(operand),
                 [&](const View::Unit& pattern) { return MatchUnit(source, pattern); });
}

bool HasSource(const View::Unit& source, const View::Unit& operand) {
    return Util::HasTrait(operand, "AnyValue") ? Util::HasTrait(source, "Source")
                                               : HasTraitWithValue(source, "Source", operand);
}

using Rule = bool (*)(const View::Unit& source, const View::Unit& operand);

Rule GetRule(const Title& name) {
    using U = const View::Unit&;
    static const std::unordered_map<std::string_view, Rule> rules = {
        {"AnyValue", [](U, U) { return true; }},
        {"EqualValue", Util::AreUnitValuesEqual},
        {"Greater", [](U a, U b) { return IsSameKind(a, b) && CompareUnits(a, b) == 1; }},
        {"GreaterEqual", [](U a, U b) { return IsSameKind(a, b) && CompareUnits(a, b) != -1; }},
        {"Less", [](U a, U b) { return IsSameKind(a, b) && CompareUnits(a, b) == -1; }},
        {"LessEqual", [](U a, U b) { return IsSameKind(a, b) && CompareUnits(a, b) != 1; }},
        {"Between", IsBetween},
        {"IncludedInArray", IsIncludedInArray},
        {"ValueIncludedInArray", IsValueIncludedInArray},
        {"In", [](U source, U array) { return IsIncludedInArray(array, source); }},
        {"ValueIn", [](U source, U array) { return IsValueIncludedInArray(array, source); }},
        {"Is", [](U source, U value) { return HasTraitWithValue(source, "Is", value); }},
        {"PrimaryKey",
         [](U source, U value) { return HasTraitWithValue(source, "PrimaryKey", value); }},
        {"ForeignKey",
         [](U source, U value) { return HasTraitWithValue(source, "ForeignKey", value); }},
        {"Source", HasSource},
        {"Not", [](U source, U pattern) { return !MatchUnit(source, pattern); }},
        {"Or", MatchesAny},
        {"Like", IsLike},
        {"DirectRelative", IsDirectRelative},
        {"HasIntersection", HasIntersection},
    };
    const auto found = rules.find(name.GetText());
    if (found == rules.end()) throw ModuleError(Messages::UnknownPattern, name);
    return found->second;
}

}  // namespace

bool MatchUnit(const View::Unit& source, const View::Unit& pattern) {
    const bool has_rules = Util::HasTraits(pattern);
    const ValueType type = Util::GetValueTypeIndex(pattern);
    if (type == ValueType::Nil && !has_rules) return true;
    if (Util::GetValueTypeIndex(source) != type) return false;
    if (type != ValueType::Composite && !has_rules)
        return Util::AreUnitValuesEqual(source, pattern);

    const bool breaks_rule = AnyOf(pattern.Traits(), [&](const View::Trait& rule) {
        return !GetRule(rule.Name())(source, rule.Unit());
    });
    if (breaks_rule || type != ValueType::Composite) return !breaks_rule;

    const View::CompositeValue& properties = Util::GetCompositeValue(source);
    return !AnyOf(Util::GetCompositeValue(pattern), [&](const View::Property& wanted) {
        const View::Property* property = Util::FindProperty(properties, wanted.Name());
        return !property || !MatchUnit(property->Unit(), wanted.Unit());
    });
}

}  // namespace Por
