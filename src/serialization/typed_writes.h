#pragma once

#include "serialization/serializer.h"

namespace Serialization {

// The typed writes of a serializer, each through the template WriteValue(field, value) of the
// class.
template <class Self, class Interface>
class TypedWrites : public Interface {
public:
    using Field = FieldDescriptor;
    using Interface::Write;

    Serializer& Write(const Field& f, bool v) override { return Call(f, v); }
    Serializer& Write(const Field& f, uint8_t v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const Common::Guid& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const Common::Error& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const Common::String& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const uint32_t& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const double& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const uint64_t& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const int32_t& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const int64_t& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const std::string& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const int16_t& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const uint16_t& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const std::vector<uint8_t>& v) override { return Call(f, v); }
    Serializer& Write(const Field& f, const Common::SharedBlob& v) override { return Call(f, v); }

private:
    template <class T>
    Serializer& Call(const Field& field, const T& value) {
        return static_cast<Self&>(*this).WriteValue(field, value);
    }
};

}  // namespace Serialization
