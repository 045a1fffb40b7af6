#pragma once

#include <cstdint>
#include <memory>

#include "por/types_mismatch.h"
#include "por/unit_factory.h"
#include "por/visit_unit.h"

// Values, traits and properties of units. Asking a unit that is no composite for a property throws
// TypeMismatch.
namespace Por::Util {

// The value of a unit as an interface of its kind; null for a unit of any other kind.
//
//     auto* array = FindValue<const View::ArrayValue>(unit);
//     return array ? array->Size() : 0;
template <class Value, class Unit>
Value* FindValue(Unit& unit) {
    return VisitUnit<Unit>(unit, [](auto& value) -> Value* {
        if constexpr (std::is_convertible_v<decltype(&value), Value*>)
            return &value;
        else
            return nullptr;
    });
}

// The same for a unit that must be of that kind; any other throws TypeMismatch.
template <class Value, class Unit>
Value& RequireValue(Unit& unit, ValueType expected) {
    if (Value* value = FindValue<Value>(unit)) return *value;
    throw Detail::MakeTypeMismatchError(expected, GetValueTypeIndex(unit));
}

const View::CompositeValue& GetCompositeValue(const View::Unit& unit);
Construction::CompositeValue& GetCompositeValue(Construction::Unit& unit);

bool HasTraits(const View::Unit& unit);
bool HasTrait(const View::Unit& unit, const Title& name);
bool HasTraitWithValue(const View::Unit& unit, const Title& name, const View::Unit& value);

// The unit of the only trait of that name; none throws TraitNotFound, several TraitNotUnique.
const View::Unit& GetUniqueTraitByName(const View::Unit& unit, const Title& name);

// A trait equal in name and value to one that is there changes nothing.
void AddTrait(Construction::Unit& unit, const Title& name,
              std::unique_ptr<Construction::Unit> value, Construction::UnitFactory& factory);
void AddNilTrait(Construction::Unit& unit, const Title& name, Construction::UnitFactory& factory);
void AddStringTrait(Construction::Unit& unit, const Title& name, const Common::String& value,
                    Construction::UnitFactory& factory);
uint64_t RemoveTraits(Construction::Unit& unit, const Title& name);  // gives the number removed

// Copies the traits of the source that the target does not have with an equal value.
void ApplyTraits(const View::Unit& source, Construction::Unit& target,
                 Construction::UnitFactory& factory);

const View::Property* FindProperty(const View::CompositeValue& composite, const Title& name);
const View::Property* FindProperty(const View::Unit& unit, const Title& name);
Construction::Property* FindProperty(Construction::Unit& unit, const Title& name);
bool HasProperty(const View::Unit* unit, const Title& name);  // null has none

// Throw PropertyNotFound when there is none.
const View::Property& GetProperty(const View::Unit& unit, const Title& name);
Construction::Property& GetProperty(Construction::Unit& unit, const Title& name);

// They replace a property of the same name. The second stores a copy of the source. For a plain
// value AddValueProperty is the quickest.
void AddProperty(Construction::Unit& unit, const Title& name,
                 std::unique_ptr<Construction::Unit> value, Construction::UnitFactory& factory);
void AddProperty(Construction::Unit& unit, const Title& name, const View::Unit& source,
                 Construction::UnitFactory& factory);
template <class T>
void AddValueProperty(Construction::Unit& unit, const Title& name, const T& value,
                      Construction::UnitFactory& factory) {
    GetCompositeValue(unit).Set(factory.CreateValueProperty(name, value));
}
void AddStringProperty(Construction::Unit& unit, const Title& name, const Common::String& value,
                       Construction::UnitFactory& factory);
void DeleteProperty(Construction::Unit& unit, const Title& name);

// A copy of the source, which must be a composite; without one a new empty composite.
std::unique_ptr<Construction::Unit> CopyCompositeOrCreate(const View::Unit* source,
                                                          Construction::UnitFactory& factory);

bool IsArray(const View::Unit& unit);
bool IsComposite(const View::Unit& unit);
bool IsSameKind(const View::Unit& a, const View::Unit& b);
bool IsSearchable(const View::Unit& unit);  // an array with the trait "Searchable"

}  // namespace Por::Util
