#pragma once

#include <type_traits>

#include "por/error_handler.h"
#include "por/types_mismatch.h"
#include "por/utils.h"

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
