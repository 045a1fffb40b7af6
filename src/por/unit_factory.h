#pragma once

#include <memory>

#include "por/unit.h"

namespace Por::Construction {

// Makes units, traits and properties; each belongs to the caller. A new unit has no traits.
class UnitFactory : public Interface {
public:
    virtual std::unique_ptr<Unit> CreateNil() = 0;
    virtual std::unique_ptr<Unit> CreateBool(bool value) = 0;
    virtual std::unique_ptr<Unit> CreateUInt8(uint8_t value) = 0;
    virtual std::unique_ptr<Unit> CreateInt8(int8_t value) = 0;
    virtual std::unique_ptr<Unit> CreateUInt16(uint16_t value) = 0;
    virtual std::unique_ptr<Unit> CreateInt16(int16_t value) = 0;
    virtual std::unique_ptr<Unit> CreateUInt32(uint32_t value) = 0;
    virtual std::unique_ptr<Unit> CreateInt32(int32_t value) = 0;
    virtual std::unique_ptr<Unit> CreateUInt64(uint64_t value) = 0;
    virtual std::unique_ptr<Unit> CreateInt64(int64_t value) = 0;
    virtual std::unique_ptr<Unit> CreateDouble(double value) = 0;
    virtual std::unique_ptr<Unit> CreateBlob(const Blob& value) = 0;
    virtual std::unique_ptr<Unit> CreateGuid(const Common::Guid& value) = 0;
    virtual std::unique_ptr<Unit> CreateString(const Common::String& value) = 0;
    virtual std::unique_ptr<Unit> CreateError(const Common::Error& value) = 0;
    virtual std::unique_ptr<Unit> CreateArray() = 0;
    virtual std::unique_ptr<Unit> CreateComposite() = 0;

    // They take the unit over; an empty pointer throws NullUnit.
    virtual std::unique_ptr<View::Trait> CreateTrait(const Title& name,
                                                     std::unique_ptr<Unit> unit) = 0;
    virtual std::unique_ptr<Property> CreateProperty(const Title& name,
                                                     std::unique_ptr<Unit> unit) = 0;

    // The unit for a plain value: Create(uint32_t{5}) is CreateUInt32(5).
    std::unique_ptr<Unit> Create(bool value) { return CreateBool(value); }
    std::unique_ptr<Unit> Create(uint8_t value) { return CreateUInt8(value); }
    std::unique_ptr<Unit> Create(int8_t value) { return CreateInt8(value); }
    std::unique_ptr<Unit> Create(uint16_t value) { return CreateUInt16(value); }
    std::unique_ptr<Unit> Create(int16_t value) { return CreateInt16(value); }
    std::unique_ptr<Unit> Create(uint32_t value) { return CreateUInt32(value); }
    std::unique_ptr<Unit> Create(int32_t value) { return CreateInt32(value); }
    std::unique_ptr<Unit> Create(uint64_t value) { return CreateUInt64(value); }
    std::unique_ptr<Unit> Create(int64_t value) { return CreateInt64(value); }
    std::unique_ptr<Unit> Create(double value) { return CreateDouble(value); }
    std::unique_ptr<Unit> Create(const Blob& value) { return CreateBlob(value); }
    std::unique_ptr<Unit> Create(const Common::Guid& value) { return CreateGuid(value); }
    std::unique_ptr<Unit> Create(const Common::String& value) { return CreateString(value); }
    std::unique_ptr<Unit> Create(const Common::Error& value) { return CreateError(value); }
    template <class T>
    std::unique_ptr<Unit> Create(const T*) = delete;  // a pointer is no bool

    // Ways to make the same as above that cost the in-memory factory less: a composite with room
    // for so many properties, and a property together with the unit for its plain value.
    std::unique_ptr<Unit> CreateCompositeOfSize(size_t expected_size);
    template <class T>
    std::unique_ptr<Property> CreateValueProperty(const Title& name, const T& value);
};

// A factory of plain units. It keeps no state: threads may share it, and units outlive it.
std::unique_ptr<UnitFactory> CreateInMemoryUnitFactory();

}  // namespace Por::Construction
