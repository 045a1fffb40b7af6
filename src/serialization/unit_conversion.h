#pragma once

#include "serialization/por_deserializer.h"
#include "serialization/por_serializer.h"
#include "serialization/record.h"

// Plain records as units and back, so that they can be properties of data-transfer objects.
namespace Por::Serialization {

// A composite with a property for each field, and the type and its version as traits.
template <class Record>
std::unique_ptr<Construction::Unit> ToUnit(const Record& record,
                                           Construction::UnitFactory& factory) {
    using namespace ::Serialization;
    std::unique_ptr<Construction::Unit> unit;
    const auto serializer = CreatePORSerializer(factory, unit);
    WriteNodeScope root(*serializer, {"Root", GetTypeVersion(record), GetTypeMetaInfo(record)});
    Serialize(*serializer, record);
    root.Close();
    return unit;
}

// Fields read before a failure keep what was read. A plain value is read from a plain unit.
template <class T>
void FromUnit(const View::Unit& unit, T& value, Construction::UnitFactory& factory) {
    const auto deserializer = CreatePORDeserializer(&unit, 0, factory);
    if constexpr (::Serialization::IsRecord<T>) {
        const ::Serialization::ReadNodeScope root(*deserializer, {"Root"});
        Deserialize(*deserializer, value);
    } else {
        deserializer->Read({"Root"}, value);
    }
}

}  // namespace Por::Serialization
