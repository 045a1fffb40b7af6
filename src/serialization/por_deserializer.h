#pragma once

#include "por/unit_factory.h"
#include "serialization/deserializer.h"

namespace Por::Serialization {

class PorAwareDeserializer : public ::Serialization::Deserializer {
public:
    using Deserializer::Read;

    // A copy of the unit, which replaces what the pointer held; null where none was written.
    virtual Deserializer& Read(const ::Serialization::FieldDescriptor& field,
                               std::unique_ptr<Construction::Unit>& unit) = 0;
    virtual Deserializer& Read(const ::Serialization::FieldDescriptor& field,
                               std::unique_ptr<Modification::Unit>& unit) = 0;
    virtual Deserializer& Read(const ::Serialization::FieldDescriptor& field,
                               std::unique_ptr<View::Unit>& unit) = 0;

    virtual Construction::UnitFactory& GetUnitFactory() const = 0;
};

// Reads the tree that a record was written into. The unit and the factory must outlive the
// deserializer; a null unit makes every call fail.
std::shared_ptr<::Serialization::Deserializer> CreatePORDeserializer(
    const View::Unit* source, uint64_t default_version, Construction::UnitFactory& factory);

}  // namespace Por::Serialization
