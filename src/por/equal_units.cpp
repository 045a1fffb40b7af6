#include "por/equal_units.h"

#include <algorithm>

#include "por/compare_errors.h"
#include "por/pairwise_walk.h"
#include "por/visit_unit.h"

namespace Por::Util {
namespace {

template <class Left, class Right>
bool AreValuesEqual(const Left&, const Right&) {
    return false;  // of different kinds
}

bool AreValuesEqual(const View::NilValue&, const View::NilValue&) { return true; }

template <class T>
bool AreValuesEqual(const View::ScalarValue<T>& a, const View::ScalarValue<T>& b) {
    return a.Get() == b.Get();
}

template <class T>
bool AreValuesEqual(const View::ComplexValue<T>& a, const View::ComplexValue<T>& b) {
    return a.Get() == b.Get();
}

bool AreValuesEqual(const View::ComplexValue<Common::Error>& a,
                    const View::ComplexValue<Common::Error>& b) {
    return CompareErrors(a.Get(), b.Get()) == 0;
}

bool AreValuesEqual(const View::ArrayValue& a, const View::ArrayValue& b) {
    bool equal = a.Size() == b.Size();
    if (equal)
        WalkElementPairs(a, b, [&](const View::Unit& left, const View::Unit& right) {
            return !(equal = AreUnitsEqual(left, right));
        });
    return equal;
}

bool AreValuesEqual(const View::CompositeValue& a, const View::CompositeValue& b) {
    return std::ranges::equal(
        PropertyList(a), PropertyList(b), [](const auto& left, const auto& right) {
            return *left.name == *right.name && AreUnitsEqual(*left.unit, *right.unit);
        });
}

size_t CountTraits(const View::Unit& unit) {
    size_t count = 0;
    ForEach(unit.Traits(), [&](const View::Trait&) { ++count; });
    return count;
}

}  // namespace

bool AreUnitsEqual(const View::Unit& a, const View::Unit& b) {
    return &a == &b || (AreTraitsEqual(a, b) && AreUnitValuesEqual(a, b));
}

bool AreUnitValuesEqual(const View::Unit& a, const View::Unit& b) {
    return VisitUnits(
        a, b, [](const auto& left, const auto& right) { return AreValuesEqual(left, right); });
}

// No unit has two equal traits, so one direction and the numbers tell. Testing both directions
// would double the work at each level of nested traits.
bool AreTraitsEqual(const View::Unit& a, const View::Unit& b) {
    const size_t count = CountTraits(a);
    return count == CountTraits(b) && (count == 0 || AreTraitsIncluded(a, b));
}

bool AreTraitsIncluded(const View::Unit& source, const View::Unit& target) {
    return !AnyOf(source.Traits(),
                  [&](const View::Trait& trait) { return !HasEqualTrait(target, trait); });
}

bool HasEqualTrait(const View::Unit& unit, const View::Trait& searched) {
    return AnyOf(unit.Traits(), searched.Name(), [&](const View::Trait& trait) {
        return AreUnitsEqual(trait.Unit(), searched.Unit());
    });
}

}  // namespace Por::Util
