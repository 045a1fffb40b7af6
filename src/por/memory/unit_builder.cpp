#include "por/memory/unit_builder.h"

#include "por/memory/unit_accumulator.h"
#include "por/unit_walk.h"

namespace Por::Util {
namespace {

// Describes again what it is told of a unit.
class UnitConstructingWalker {
public:
    UnitConstructingWalker(UnitAccumulator& accumulator, Construction::UnitFactory& factory)
        : accumulator_(accumulator), factory_(factory) {}

    void Begin() {}
    void End() { accumulator_.End(); }
    void Property(const Title& name) { accumulator_.Property(name); }
    void Trait(const Title& name) { accumulator_.Trait(name); }
    void Nil() {
        accumulator_.AddValue([&] { return factory_.CreateNil(); });
    }
    void Array() { accumulator_.BeginArray(); }
    void Composite() {
        accumulator_.AddValue([&] { return factory_.CreateComposite(); });
    }
    template <class PlainValue>
    void Value(const PlainValue& value) {
        accumulator_.AddValue([&] { return factory_.Create(value); });
    }

private:
    UnitAccumulator& accumulator_;
    Construction::UnitFactory& factory_;
};

}  // namespace

using Handle = UnitBuilderHandle;

Handle::UnitBuilderHandle(Construction::UnitFactory& factory)
    : accumulator_(std::make_shared<UnitAccumulator>(factory)), factory_(&factory) {}

template <class Value>
Handle Handle::Build(const Value& value) const {
    UnitConstructingWalker(*accumulator_, *factory_).Value(value);
    return *this;
}
template Handle Handle::Build(const bool&) const;
template Handle Handle::Build(const uint8_t&) const;
template Handle Handle::Build(const int8_t&) const;
template Handle Handle::Build(const uint16_t&) const;
template Handle Handle::Build(const int16_t&) const;
template Handle Handle::Build(const uint32_t&) const;
template Handle Handle::Build(const int32_t&) const;
template Handle Handle::Build(const uint64_t&) const;
template Handle Handle::Build(const int64_t&) const;
template Handle Handle::Build(const double&) const;
template Handle Handle::Build(const Blob&) const;
template Handle Handle::Build(const Common::Guid&) const;
template Handle Handle::Build(const Common::String&) const;
template Handle Handle::Build(const Common::Error&) const;

Handle Handle::BuildNil() const {
    UnitConstructingWalker(*accumulator_, *factory_).Nil();
    return *this;
}
Handle Handle::BeginArray() const {
    accumulator_->BeginArray();
    return *this;
}
Handle Handle::BeginComposite() const {
    UnitConstructingWalker(*accumulator_, *factory_).Composite();
    return *this;
}
Handle Handle::BuildUnit(const View::Unit& unit) const {
    UnitConstructingWalker walker(*accumulator_, *factory_);
    WalkUnitContent(unit, walker);
    return *this;
}
Handle Handle::BuildProperty(const Title& name) const {
    accumulator_->Property(name);
    return *this;
}
Handle Handle::BuildTrait(const Title& name) const {
    accumulator_->Trait(name);
    return *this;
}
Handle Handle::BuildEnd() const {
    accumulator_->End();
    return *this;
}
std::unique_ptr<Construction::Unit> Handle::BuildResult() const { return accumulator_->Result(); }

}  // namespace Por::Util
