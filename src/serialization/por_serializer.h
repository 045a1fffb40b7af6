#pragma once

#include "por/unit_factory.h"
#include "serialization/serializer.h"

// Records as unit trees: a record is a composite with a property for each field, a container an
// array. The traits of a unit keep its type, its version, and what else the record said of it.
namespace Por::Serialization {

class PorAwareSerializer : public ::Serialization::Serializer {
public:
    using Serializer::Write;

    // A copy of the unit as the field's value; null for none.
    virtual Serializer& Write(const ::Serialization::FieldDescriptor& field,
                              const View::Unit* unit) = 0;
};

// The tree is in `result` when the last node is closed, or after a value that is written outside of
// any node. Until then `result` is empty. Both must outlive the serializer.
std::unique_ptr<::Serialization::Serializer> CreatePORSerializer(
    Construction::UnitFactory& factory, std::unique_ptr<Construction::Unit>& result);

// Writes a unit as the value of the open node, through any serializer: its binary image where the
// form knows no units.
void WriteUnit(::Serialization::Serializer& serializer, const View::Unit* unit);

}  // namespace Por::Serialization
