#pragma once

#include <string>

#include "por/for_each.h"
#include "por/value_type.h"
#include "por/visit_unit.h"
#include "support/thrown_error.h"

namespace Por {

// A unit in short, to compare trees at a glance: {list:[1,2]<Searchable:nil>,name:host}. An error
// shows as its code, a GUID by its kind alone.
inline std::string TextOf(const View::Unit& unit) {
    std::string text = VisitUnit(
        unit, Overloaded{[](const View::ArrayValue& array) {
                             std::string elements;
                             ForEach(array, [&](const View::Unit& element) {
                                 elements += (elements.empty() ? "" : ",") + TextOf(element);
                             });
                             return "[" + elements + "]";
                         },
                         [](const View::CompositeValue& composite) {
                             std::string properties;
                             ForEach(composite, [&](const View::Property& property) {
                                 properties += (properties.empty() ? "" : ",") +
                                               ToString(property.Name()) + ":" +
                                               TextOf(property.Unit());
                             });
                             return "{" + properties + "}";
                         },
                         [](const View::ComplexValue<Common::String>& string) {
                             return Common::Utf8FromUtf16(string.Get());
                         },
                         [](const View::ComplexValue<Blob>& blob) {
                             return std::string(blob.Get().begin(), blob.Get().end());
                         },
                         [](const View::ComplexValue<Common::Error>& error) {
                             return std::to_string(error.Get().GetCode());
                         },
                         [](const auto& value) {
                             if constexpr (requires { std::to_string(value.Get()); })
                                 return std::to_string(value.Get());
                             else
                                 return Common::Utf8FromUtf16(GetValueTypeName(TypeOfValue(value)));
                         }});
    ForEach(unit.Traits(), [&](const View::Trait& trait) {
        text += "<" + ToString(trait.Name()) + ":" + TextOf(trait.Unit()) + ">";
    });
    return text;
}

// The code of the error that the function throws; 0 for none.
template <class Function>
uint32_t CodeOf(Function function) {
    return ThrownError(function).GetCode();
}

}  // namespace Por
