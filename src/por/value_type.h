#pragma once

#include <cstdint>

#include "por/unit.h"

namespace Por {

// The kinds of units, by their index in messages, images and the order of units.
enum class ValueType : uint32_t {
    Nil,
    Bool,
    UInt8,
    Int8,
    UInt16,
    Int16,
    UInt32,
    Int32,
    UInt64,
    Int64,
    Double,
    Blob,
    Guid,
    String,
    Error,
    Array,
    Composite,
};

// The kind that holds a plain value of type T: kValueType<uint32_t> is ValueType::UInt32.
template <class T>
inline constexpr ValueType kValueType = T::NoUnitHoldsThisType;
template <>
inline constexpr ValueType kValueType<bool> = ValueType::Bool;
template <>
inline constexpr ValueType kValueType<uint8_t> = ValueType::UInt8;
template <>
inline constexpr ValueType kValueType<int8_t> = ValueType::Int8;
template <>
inline constexpr ValueType kValueType<uint16_t> = ValueType::UInt16;
template <>
inline constexpr ValueType kValueType<int16_t> = ValueType::Int16;
template <>
inline constexpr ValueType kValueType<uint32_t> = ValueType::UInt32;
template <>
inline constexpr ValueType kValueType<int32_t> = ValueType::Int32;
template <>
inline constexpr ValueType kValueType<uint64_t> = ValueType::UInt64;
template <>
inline constexpr ValueType kValueType<int64_t> = ValueType::Int64;
template <>
inline constexpr ValueType kValueType<double> = ValueType::Double;
template <>
inline constexpr ValueType kValueType<Blob> = ValueType::Blob;
template <>
inline constexpr ValueType kValueType<Common::Guid> = ValueType::Guid;
template <>
inline constexpr ValueType kValueType<Common::String> = ValueType::String;
template <>
inline constexpr ValueType kValueType<Common::Error> = ValueType::Error;

// The kind of a value that a visitor is given, at any level.
constexpr ValueType TypeOfValue(const View::NilValue&) { return ValueType::Nil; }
template <class T>
constexpr ValueType TypeOfValue(const View::ScalarValue<T>&) {
    return kValueType<T>;
}
template <class T>
constexpr ValueType TypeOfValue(const View::ComplexValue<T>&) {
    return kValueType<T>;
}
constexpr ValueType TypeOfValue(const View::ArrayValue&) { return ValueType::Array; }
constexpr ValueType TypeOfValue(const View::CompositeValue&) { return ValueType::Composite; }

// The name of a kind in messages: "nil", "boolean", "byte" ... A number without a kind gives its
// decimal digits.
Common::String GetValueTypeName(ValueType type);

namespace Util {
ValueType GetValueTypeIndex(const View::Unit& unit);
}  // namespace Util

}  // namespace Por
