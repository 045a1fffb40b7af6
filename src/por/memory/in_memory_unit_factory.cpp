#include "por/memory/in_memory_unit_factory.h"

#include <typeinfo>

#include "core/common/error_image.h"
#include "por/memory/array_value_holder.h"
#include "por/memory/composite_value_holder.h"
#include "por/memory/unit_holder.h"

namespace Por::Construction {
namespace {

template <class T>
std::unique_ptr<Unit> MakeScalar(T value) {
    return std::make_unique<Object<ScalarValueHolder<T>>>(value);
}

template <class T>
std::unique_ptr<Unit> MakeComplex(const T& value) {
    return std::make_unique<Object<ComplexValueHolder<T>>>(value);
}

}  // namespace

using Factory = InMemoryUnitFactory;

std::unique_ptr<Unit> Factory::CreateNil() { return std::make_unique<Object<NilValueHolder>>(); }
std::unique_ptr<Unit> Factory::CreateBool(bool value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateUInt8(uint8_t value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateInt8(int8_t value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateUInt16(uint16_t value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateInt16(int16_t value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateUInt32(uint32_t value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateInt32(int32_t value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateUInt64(uint64_t value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateInt64(int64_t value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateDouble(double value) { return MakeScalar(value); }
std::unique_ptr<Unit> Factory::CreateBlob(const Blob& value) { return MakeComplex(value); }
std::unique_ptr<Unit> Factory::CreateGuid(const Common::Guid& value) { return MakeComplex(value); }
std::unique_ptr<Unit> Factory::CreateString(const Common::String& value) {
    return MakeComplex(value);
}

// The records of an error may be the agent's or another thread's: the unit gets records of its own.
std::unique_ptr<Unit> Factory::CreateError(const Common::Error& value) {
    return MakeComplex(value ? Common::FromBinary(Common::ToBinary(value)) : value);
}

std::unique_ptr<Unit> Factory::CreateArray() {
    return std::make_unique<Object<ArrayValueHolder>>();
}
std::unique_ptr<Unit> Factory::CreateComposite() {
    return std::make_unique<Object<CompositeValueHolder>>();
}

std::unique_ptr<View::Trait> Factory::CreateTrait(const Title& name, std::unique_ptr<Unit> unit) {
    return std::make_unique<TraitHolder>(name, std::move(unit));
}
std::unique_ptr<Property> Factory::CreateProperty(const Title& name, std::unique_ptr<Unit> unit) {
    return std::make_unique<PropertyHolder>(name, std::move(unit));
}

// These two are not virtual, for the agent knows the factory's interface as it is. Factories that
// derive from the in-memory one make properties in ways of their own.
std::unique_ptr<Unit> UnitFactory::CreateCompositeOfSize(size_t expected_size) {
    if (typeid(*this) != typeid(InMemoryUnitFactory)) return CreateComposite();
    return std::make_unique<Object<CompositeValueHolder>>(expected_size);
}

template <class T>
std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title& name, const T& value) {
    if (typeid(*this) != typeid(InMemoryUnitFactory) || std::is_same_v<T, Common::Error>)
        return CreateProperty(name, Create(value));
    using ValueHolder =
        std::conditional_t<std::is_arithmetic_v<T>, ScalarValueHolder<T>, ComplexValueHolder<T>>;
    return std::make_unique<PropertyObject<ValueHolder>>(name, value);
}
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const bool&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const uint8_t&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const int8_t&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const uint16_t&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const int16_t&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const uint32_t&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const int32_t&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const uint64_t&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const int64_t&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const double&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&, const Blob&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&,
                                                                    const Common::Guid&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&,
                                                                    const Common::String&);
template std::unique_ptr<Property> UnitFactory::CreateValueProperty(const Title&,
                                                                    const Common::Error&);

std::unique_ptr<UnitFactory> CreateInMemoryUnitFactory() {
    return std::make_unique<InMemoryUnitFactory>();
}

}  // namespace Por::Construction
