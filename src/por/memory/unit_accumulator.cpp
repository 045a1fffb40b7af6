#include "por/memory/unit_accumulator.h"

#include "por/array_utils.h"
#include "por/assign.h"
#include "por/traits_and_properties.h"

namespace Por::Util {
namespace {

bool IsNil(const View::Unit& unit) { return GetValueTypeIndex(unit) == ValueType::Nil; }

}  // namespace

// A whole unit that has its value takes no second one, unless it is an array or nil.
bool UnitAccumulator::IgnoresValues() const {
    const Frame& frame = frames_.back();
    return frame.kind == FrameKind::Root && frame.unit && !IsNil(*frame.unit) &&
           !IsArray(*frame.unit);
}

void UnitAccumulator::Place(std::unique_ptr<Construction::Unit> value) {
    Frame& frame = frames_.back();
    if (!frame.unit) return frame.Take(std::move(value));

    switch (frame.kind) {
        case FrameKind::ExistingProperty:
            if (!IsNil(*frame.unit)) return AssignToExisting(*value);
            frame.kind = FrameKind::NewProperty;  // which replaces the nil one at its end
            return frame.Take(std::move(value));
        case FrameKind::ExistingElement:
            return IsNil(*frame.unit) ? AssignToExisting(*value) : PushElement(std::move(value));
        case FrameKind::ExistingArray: {
            const uint64_t index = frame.next_element++;
            if (index >= GetArraySize(*frame.unit)) return PushElement(std::move(value));
            frames_.push_back(
                {FrameKind::ExistingElement, {}, GetArrayElement(*frame.unit, index), nullptr});
            return AssignToExisting(*value);
        }
        default:
            return IsNil(*frame.unit) ? frame.Take(std::move(value))
                                      : PushElement(std::move(value));
    }
}

// In an array this begins an element. Elsewhere it is a value too many, which its End drops.
void UnitAccumulator::PushElement(std::unique_ptr<Construction::Unit> value) {
    frames_.push_back({FrameKind::NewElement, {}, nullptr, nullptr});
    frames_.back().Take(std::move(value));
}

// What is described of an array or composite from here on extends the existing one.
void UnitAccumulator::AssignToExisting(const View::Unit& value) {
    Construction::Unit& existing = *frames_.back().unit;
    if (!IsSameKind(existing, value)) throw ModuleError(Messages::DifferentTypes);
    if (!IsArray(existing) && !IsComposite(existing)) Assign(existing, value, factory_);
}

void UnitAccumulator::BeginArray() {
    Frame& frame = frames_.back();
    if (frame.kind == FrameKind::ExistingProperty && IsArray(*frame.unit))
        frame.kind = FrameKind::ExistingArray;
    else
        AddValue([this] { return factory_.CreateArray(); });
}

Construction::Unit& UnitAccumulator::GetOpenUnit() {
    if (!frames_.back().unit) throw ModuleError(Messages::NullUnit);
    return *frames_.back().unit;
}

void UnitAccumulator::Property(const Title& name) {
    Construction::Property* existing = FindProperty(GetOpenUnit(), name);
    frames_.push_back({existing ? FrameKind::ExistingProperty : FrameKind::NewProperty, name,
                       existing ? &existing->Unit() : nullptr, nullptr});
}

void UnitAccumulator::Trait(const Title& name) {
    frames_.push_back({FrameKind::NewTrait, name, nullptr, nullptr});
}

void UnitAccumulator::End() {
    Frame closed = std::move(frames_.back());
    frames_.pop_back();
    switch (closed.kind) {
        case FrameKind::Root:
            completed_ = std::move(closed.own);
            frames_.emplace_back();
            break;
        case FrameKind::NewProperty:
            return AddProperty(GetOpenUnit(), closed.name, std::move(closed.own), factory_);
        case FrameKind::NewTrait:
            return AddTrait(GetOpenUnit(), closed.name, std::move(closed.own), factory_);
        case FrameKind::NewElement:
            return AddArrayElement(GetOpenUnit(), std::move(closed.own));
        default:
            break;  // changed in place
    }
}

}  // namespace Por::Util
