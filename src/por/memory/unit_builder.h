#pragma once

#include <memory>

#include "por/unit_factory.h"

namespace Por::Util {

class UnitAccumulator;

// Describes a unit in one expression:
//
//     auto unit = CreateUnitBuilder(factory)
//                     .BeginComposite()
//                     .BuildTrait("Is").BuildString(u"Demo::Record").BuildEnd()
//                     .BuildProperty("Sizes").BeginArray()
//                         .BuildUInt32(1).BuildEnd()
//                         .BuildUInt32(2).BuildEnd()
//                     .BuildEnd()
//                     .BuildEnd()
//                     .BuildResult();
//
// A unit is its value and then its traits. BuildEnd closes what is open: an element, a property, a
// trait, at last the whole unit. Arrays and composites end with whatever holds them.
//
// A property that is described again is merged: plain values are assigned, composites are extended,
// arrays are rewritten element by element. A value of another kind throws DifferentTypes; only nil
// gives way to anything. So a derived description may follow that of its base.
//
// All handles of a chain feed the same builder, on one thread at a time. The factory outlives them.
// After an error the builder can only be destroyed.
class UnitBuilderHandle {
public:
    explicit UnitBuilderHandle(Construction::UnitFactory& factory);

    UnitBuilderHandle BuildNil() const;
    UnitBuilderHandle BuildBool(bool value) const { return Build(value); }
    UnitBuilderHandle BuildUInt8(uint8_t value) const { return Build(value); }
    UnitBuilderHandle BuildInt8(int8_t value) const { return Build(value); }
    UnitBuilderHandle BuildUInt16(uint16_t value) const { return Build(value); }
    UnitBuilderHandle BuildInt16(int16_t value) const { return Build(value); }
    UnitBuilderHandle BuildUInt32(uint32_t value) const { return Build(value); }
    UnitBuilderHandle BuildInt32(int32_t value) const { return Build(value); }
    UnitBuilderHandle BuildUInt64(uint64_t value) const { return Build(value); }
    UnitBuilderHandle BuildInt64(int64_t value) const { return Build(value); }
    UnitBuilderHandle BuildDouble(double value) const { return Build(value); }
    UnitBuilderHandle BuildBlob(const Blob& value) const { return Build(value); }
    UnitBuilderHandle BuildGuid(const Common::Guid& value) const { return Build(value); }
    UnitBuilderHandle BuildString(const Common::String& value) const { return Build(value); }
    UnitBuilderHandle BuildEmptyString() const { return Build(Common::String()); }
    UnitBuilderHandle BuildError(const Common::Error& value) const { return Build(value); }
    UnitBuilderHandle BeginArray() const;
    UnitBuilderHandle BeginComposite() const;

    // Describes a copy of the unit and leaves it open, as any other value.
    UnitBuilderHandle BuildUnit(const View::Unit& unit) const;

    UnitBuilderHandle BuildProperty(const Title& name) const;
    UnitBuilderHandle BuildTrait(const Title& name) const;
    UnitBuilderHandle BuildEnd() const;

    // Goes on with a part of the description that is a function from handle to handle.
    template <class Step>
    UnitBuilderHandle Apply(const Step& step) const {
        return step(*this);
    }

    // The last whole unit that was closed and not yet taken; empty when there is none.
    std::unique_ptr<Construction::Unit> BuildResult() const;

    Construction::UnitFactory& GetBuilderFactory() const { return *factory_; }

private:
    template <class Value>
    UnitBuilderHandle Build(const Value& value) const;

    std::shared_ptr<UnitAccumulator> accumulator_;
    Construction::UnitFactory* factory_;
};

inline UnitBuilderHandle CreateUnitBuilder(Construction::UnitFactory& factory) {
    return UnitBuilderHandle(factory);
}

}  // namespace Por::Util
