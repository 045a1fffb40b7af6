#include "por/array_utils.h"

#include "por/equal_units.h"
#include "por/for_each.h"
#include "por/traits_and_properties.h"

namespace Por {
namespace {

// Whether the unit is an array with an element that passes the test.
template <class Test>
bool HasElement(const View::Unit& unit, Test test) {
    auto* array = Util::FindValue<const View::ArrayValue>(unit);
    return array && AnyOf(*array, test);
}

}  // namespace

uint64_t GetArraySize(const View::Unit& unit) {
    auto* array = Util::FindValue<const View::ArrayValue>(unit);
    return array ? array->Size() : 0;
}

const View::Unit* GetArrayElement(const View::Unit& unit, uint64_t index) {
    auto* array = Util::FindValue<const View::ArrayValue>(unit);
    return array ? &ElementAt<const View::Unit>(*array, index) : nullptr;
}

Construction::Unit* GetArrayElement(Construction::Unit& unit, uint64_t index) {
    auto* array = Util::FindValue<Construction::ArrayValue>(unit);
    return array ? &ElementAt<Construction::Unit>(*array, index) : nullptr;
}

void AddArrayElement(Construction::Unit& unit, std::unique_ptr<Construction::Unit> element) {
    if (auto* array = Util::FindValue<Construction::ArrayValue>(unit))
        array->PushBack(std::move(element));
}

bool IsIncludedInArray(const View::Unit& array, const View::Unit& searched) {
    return HasElement(
        array, [&](const View::Unit& element) { return Util::AreUnitsEqual(searched, element); });
}

bool IsValueIncludedInArray(const View::Unit& array, const View::Unit& searched) {
    return HasElement(array, [&](const View::Unit& element) {
        return Util::AreUnitValuesEqual(searched, element);
    });
}

const View::ArrayValue& GetArrayValue(const View::Unit& unit) {
    return Util::RequireValue<const View::ArrayValue>(unit, ValueType::Array);
}

Construction::ArrayValue& GetArrayValue(Construction::Unit& unit) {
    return Util::RequireValue<Construction::ArrayValue>(unit, ValueType::Array);
}

}  // namespace Por
