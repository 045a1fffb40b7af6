#pragma once

#include "core/common/dynamic_caster.h"
#include "core/common/error.h"
#include "core/common/guid.h"
#include "core/common/shared_blob.h"
#include "serialization/field_descriptor.h"

namespace Serialization {

// Takes a record as a run of named values and nodes, and makes one form of it: a unit tree, an XML
// packet. A new serializer has begun its output. Calls can be chained. One thread uses it.
class Serializer : public Common::DynamicCasterImpl {
public:
    virtual Serializer& Write(const FieldDescriptor& field, bool value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, uint8_t value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const Common::Guid& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const Common::Error& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const Common::String& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const uint32_t& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const double& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const uint64_t& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const int32_t& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const int64_t& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const std::string& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const int16_t& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const uint16_t& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const std::vector<uint8_t>& value) = 0;
    virtual Serializer& Write(const FieldDescriptor& field, const Common::SharedBlob& value) = 0;
    template <class T>
    Serializer& Write(const FieldDescriptor& field, const T*) = delete;  // a pointer is no bool

    // The finished bytes; none for a form that has no bytes.
    virtual void TakeResult(std::vector<uint8_t>& result) = 0;
    virtual Common::SharedBlob TakeResult() = 0;

    // A node holds a nested record, or the parts of a container, a pointer or an optional value.
    virtual FieldDescriptor GetCurrentField() = 0;  // that of the innermost open node
    virtual Serializer& BeginNode(const FieldDescriptor& field) = 0;
    virtual Serializer& EndNode(const FieldDescriptor& field) = 0;

    // The type version that holds for what is written next; 0 at first.
    virtual Serializer& SetCategory(uint64_t category) = 0;
    virtual uint64_t GetCategory() const = 0;
};

}  // namespace Serialization
