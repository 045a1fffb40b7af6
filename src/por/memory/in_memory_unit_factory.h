#pragma once

#include "por/unit_factory.h"

namespace Por::Construction {

// The factory that CreateInMemoryUnitFactory gives; others derive from it to make some of the units
// in their own way.
class InMemoryUnitFactory : public UnitFactory {
public:
    std::unique_ptr<Unit> CreateNil() override;
    std::unique_ptr<Unit> CreateBool(bool value) override;
    std::unique_ptr<Unit> CreateUInt8(uint8_t value) override;
    std::unique_ptr<Unit> CreateInt8(int8_t value) override;
    std::unique_ptr<Unit> CreateUInt16(uint16_t value) override;
    std::unique_ptr<Unit> CreateInt16(int16_t value) override;
    std::unique_ptr<Unit> CreateUInt32(uint32_t value) override;
    std::unique_ptr<Unit> CreateInt32(int32_t value) override;
    std::unique_ptr<Unit> CreateUInt64(uint64_t value) override;
    std::unique_ptr<Unit> CreateInt64(int64_t value) override;
    std::unique_ptr<Unit> CreateDouble(double value) override;
    std::unique_ptr<Unit> CreateBlob(const Blob& value) override;
    std::unique_ptr<Unit> CreateGuid(const Common::Guid& value) override;
    std::unique_ptr<Unit> CreateString(const Common::String& value) override;
    std::unique_ptr<Unit> CreateError(const Common::Error& value) override;
    std::unique_ptr<Unit> CreateArray() override;
    std::unique_ptr<Unit> CreateComposite() override;
    std::unique_ptr<View::Trait> CreateTrait(const Title& name,
                                             std::unique_ptr<Unit> unit) override;
    std::unique_ptr<Property> CreateProperty(const Title& name,
                                             std::unique_ptr<Unit> unit) override;
};

}  // namespace Por::Construction
