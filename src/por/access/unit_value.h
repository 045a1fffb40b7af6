#pragma once

#include <memory>
#include <string>
#include <type_traits>

#include "por/field_error_handler.h"
#include "por/traits_and_properties.h"
#include "por/types_mismatch.h"
#include "por/unit_factory.h"

// Plain values of units. Only a unit of exactly the kind of T has one: no number is converted.
namespace Por::Util {

// Numbers are copied. Of other values it is a reference into the unit, or to the caller's
// fail-safe value.
template <class T>
using ValueResult = std::conditional_t<std::is_arithmetic_v<T>, T, const T&>;

namespace Detail {

template <class T>
using ViewValue =
    std::conditional_t<std::is_arithmetic_v<T>, View::ScalarValue<T>, View::ComplexValue<T>>;

template <class T>
using ModificationValue = std::conditional_t<std::is_arithmetic_v<T>, Modification::ScalarValue<T>,
                                             Modification::ComplexValue<T>>;

}  // namespace Detail

// The value of a unit. A unit of another kind throws TypeMismatch.
template <class T>
ValueResult<T> GetValue(const View::Unit& unit) {
    if (auto* value = FindValue<const Detail::ViewValue<T>>(unit)) return value->Get();
    Detail::ThrowTypeMismatchError(kValueType<T>, GetValueTypeIndex(unit));
}

// The same with a fail-safe value for a unit of another kind.
template <class T>
ValueResult<T> GetValueOr(const View::Unit& unit, ValueResult<T> fail_safe) {
    auto* value = FindValue<const Detail::ViewValue<T>>(unit);
    return value ? value->Get() : fail_safe;
}

// The same for the field `name` of an object, whose error handler is told first and may throw.
template <class T>
ValueResult<T> GetValueOr(const View::Unit& unit, ValueResult<T> fail_safe, const Title& name,
                          ErrorHandler& errors) {
    if (auto* value = FindValue<const Detail::ViewValue<T>>(unit)) return value->Get();
    errors.PropertyTypeMismatch(name, kValueType<T>, GetValueTypeIndex(unit));
    return fail_safe;
}

// Changes the value in place. A unit of another kind throws TypeMismatch and stays as it is.
template <class T>
void SetValue(Modification::Unit& unit, const T& new_value) {
    auto* value = FindValue<Detail::ModificationValue<T>>(unit);
    if (!value) Detail::ThrowTypeMismatchError(kValueType<T>, GetValueTypeIndex(unit));
    value->Set(new_value);
}

}  // namespace Por::Util

namespace Por {

// New units without a value, for writing: unit["Items"] = ArrayTag();
struct NilTag {};
struct ArrayTag {};
struct CompositeTag {};

namespace Util {

// A copy of the unit's value; std::string reads a string as UTF-8. Another kind throws
// TypeMismatch.
template <class T>
T UnitToValue(const View::Unit& unit) {
    if constexpr (std::is_same_v<T, std::string>)
        return Common::Utf8FromUtf16(GetValue<Common::String>(unit));
    else
        return GetValue<T>(unit);
}

// A new unit with the value, or of the kind that the tag names.
template <class T>
auto ValueToUnit(const T& value, Construction::UnitFactory& factory)
    -> decltype(factory.Create(value)) {
    return factory.Create(value);
}
inline std::unique_ptr<Construction::Unit> ValueToUnit(NilTag, Construction::UnitFactory& factory) {
    return factory.CreateNil();
}
inline std::unique_ptr<Construction::Unit> ValueToUnit(ArrayTag,
                                                       Construction::UnitFactory& factory) {
    return factory.CreateArray();
}
inline std::unique_ptr<Construction::Unit> ValueToUnit(CompositeTag,
                                                       Construction::UnitFactory& factory) {
    return factory.CreateComposite();
}

}  // namespace Util
}  // namespace Por
