#pragma once

#include "core/common/dynamic_caster.h"
#include "core/common/error.h"
#include "core/common/guid.h"
#include "core/common/shared_blob.h"
#include "serialization/field_descriptor.h"

namespace Serialization {

// Gives back the values and nodes that a Serializer was given, by name. A value must have exactly
// the kind that is asked for; one that cannot be read leaves the target as it is. One thread uses
// it.
class Deserializer : public Common::DynamicCasterImpl {
public:
    virtual Deserializer& Read(const FieldDescriptor& field, bool& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, uint8_t& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, Common::Guid& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, Common::Error& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, Common::String& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, uint32_t& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, double& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, uint64_t& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, int32_t& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, int64_t& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, std::string& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, int16_t& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, uint16_t& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, std::vector<uint8_t>& value) = 0;
    virtual Deserializer& Read(const FieldDescriptor& field, Common::SharedBlob& value) = 0;

    // What the next read or node addresses: "item" in a container as long as elements are left.
    virtual FieldDescriptor GetCurrentField() = 0;
    virtual Deserializer& BeginNode(const FieldDescriptor& field) = 0;
    virtual Deserializer& EndNode(const FieldDescriptor& field) = 0;

    // The type version noted at the innermost node; else the one that the deserializer was given.
    virtual uint64_t GetSubjectVersion() = 0;
};

}  // namespace Serialization
