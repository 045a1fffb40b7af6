#include "por/compare_units.h"

#include "por/compare_errors.h"
#include "por/equal_units.h"
#include "por/pairwise_walk.h"
#include "por/value_type.h"
#include "por/visit_unit.h"

namespace Por::Util {
namespace {

int32_t Sign(std::partial_ordering order) {
    return order < 0 ? -1 : order == 0 ? 0 : 1;  // a NaN gives 1
}

// Values of different kinds
template <class Left, class Right>
int32_t CompareValues(const Left& a, const Right& b) {
    return Sign(TypeOfValue(a) <=> TypeOfValue(b));
}

int32_t CompareValues(const View::NilValue&, const View::NilValue&) { return 0; }

template <class T>
int32_t CompareValues(const View::ScalarValue<T>& a, const View::ScalarValue<T>& b) {
    return Sign(a.Get() <=> b.Get());
}

template <class T>
int32_t CompareValues(const View::ComplexValue<T>& a, const View::ComplexValue<T>& b) {
    return Sign(a.Get() <=> b.Get());
}

int32_t CompareValues(const View::ComplexValue<Common::Error>& a,
                      const View::ComplexValue<Common::Error>& b) {
    return Sign(CompareErrors(a.Get(), b.Get()));
}

int32_t CompareValues(const View::ArrayValue& a, const View::ArrayValue& b) {
    int32_t order = Sign(a.Size() <=> b.Size());
    if (order == 0)
        WalkElementPairs(a, b, [&](const View::Unit& left, const View::Unit& right) {
            order = CompareUnits(left, right);
            return order != 0;
        });
    return order;
}

// Values count only when the names agree. Otherwise the first names that one side has for itself
// decide, and a side without any is first. The empty name doesn't count as such a name, but on the
// right it still goes before all names of the left.
int32_t CompareValues(const View::CompositeValue& a, const View::CompositeValue& b) {
    int32_t order = 0;
    Title left_only, right_only;
    bool right_has_unnamed = false;
    WalkCompositeProperties(
        a, b, [&](const Title& name, const View::Unit* left, const View::Unit* right) {
            if (left && right) {
                if (order == 0 && left_only.IsEmpty() && right_only.IsEmpty())
                    order = CompareUnits(*left, *right);
            } else if (left) {
                if (left_only.IsEmpty()) left_only = name;
            } else if (name.IsEmpty()) {
                right_has_unnamed = true;
            } else if (right_only.IsEmpty()) {
                right_only = name;
            }
            return !left_only.IsEmpty() && !right_only.IsEmpty();
        });
    if (left_only.IsEmpty() && right_only.IsEmpty()) return order;
    if (right_has_unnamed && !left_only.IsEmpty()) return 1;
    return Sign(left_only <=> right_only);
}

// The first trait without an equal on the other side, and of those with its name the least.
const View::Trait* FindUnpairedTrait(const View::Unit& unit, const View::Unit& other) {
    const View::Trait* found = nullptr;
    ForEach(unit.Traits(), [&](const View::Trait& trait) {
        if (found && trait.Name() != found->Name()) return true;
        if (!HasEqualTrait(other, trait) && (!found || UnitLess(trait.Unit(), found->Unit())))
            found = &trait;
        return false;
    });
    return found;
}

}  // namespace

int32_t CompareUnits(const View::Unit& a, const View::Unit& b) {
    if (&a == &b) return 0;
    const int32_t order = CompareUnitValues(a, b);
    return order != 0 ? order : CompareUnitTraits(a, b);
}

int32_t CompareUnitValues(const View::Unit& a, const View::Unit& b) {
    return VisitUnits(
        a, b, [](const auto& left, const auto& right) { return CompareValues(left, right); });
}

int32_t CompareUnitTraits(const View::Unit& a, const View::Unit& b) {
    const View::Trait* left = FindUnpairedTrait(a, b);
    const View::Trait* right = FindUnpairedTrait(b, a);
    if (!left || !right) return Sign(!!left <=> !!right);
    const int32_t order = Sign(left->Name() <=> right->Name());
    return order != 0 ? order : CompareUnits(left->Unit(), right->Unit());
}

}  // namespace Por::Util
