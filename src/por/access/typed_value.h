#pragma once

#include <memory>
#include <string>

#include "por/access/value_getter.h"
#include "por/unit_factory.h"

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
