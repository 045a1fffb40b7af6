#include "por/traits_and_properties.h"

#include "por/copy_unit.h"
#include "por/equal_units.h"
#include "por/for_each.h"
#include "por/module_error.h"

namespace Por::Util {
namespace {

template <class Property>
Property& CheckFound(Property* property, const Title& name) {
    if (!property) throw ModuleError(Messages::PropertyNotFound, name);
    return *property;
}

}  // namespace

const View::CompositeValue& GetCompositeValue(const View::Unit& unit) {
    return RequireValue<const View::CompositeValue>(unit, ValueType::Composite);
}

Construction::CompositeValue& GetCompositeValue(Construction::Unit& unit) {
    return RequireValue<Construction::CompositeValue>(unit, ValueType::Composite);
}

bool HasTraits(const View::Unit& unit) {
    return AnyOf(unit.Traits(), [](const View::Trait&) { return true; });
}

bool HasTrait(const View::Unit& unit, const Title& name) {
    return AnyOf(unit.Traits(), name, [](const View::Trait&) { return true; });
}

bool HasTraitWithValue(const View::Unit& unit, const Title& name, const View::Unit& value) {
    return AnyOf(unit.Traits(), name,
                 [&](const View::Trait& trait) { return AreUnitValuesEqual(trait.Unit(), value); });
}

const View::Unit& GetUniqueTraitByName(const View::Unit& unit, const Title& name) {
    const View::Unit* found = nullptr;
    ForEach(unit.Traits(), name, [&](const View::Trait& trait) {
        if (found) throw ModuleError(Common::Error(Messages::TraitNotUnique, name));
        found = &trait.Unit();
    });
    if (!found) throw ModuleError(Common::Error(Messages::TraitNotFound, name));
    return *found;
}

void AddTrait(Construction::Unit& unit, const Title& name,
              std::unique_ptr<Construction::Unit> value, Construction::UnitFactory& factory) {
    unit.Traits().Add(factory.CreateTrait(name, std::move(value)));
}

void AddNilTrait(Construction::Unit& unit, const Title& name, Construction::UnitFactory& factory) {
    AddTrait(unit, name, factory.CreateNil(), factory);
}

void AddStringTrait(Construction::Unit& unit, const Title& name, const Common::String& value,
                    Construction::UnitFactory& factory) {
    AddTrait(unit, name, factory.CreateString(value), factory);
}

uint64_t RemoveTraits(Construction::Unit& unit, const Title& name) {
    return unit.Traits().Remove(name);
}

void ApplyTraits(const View::Unit& source, Construction::Unit& target,
                 Construction::UnitFactory& factory) {
    ForEach(source.Traits(), [&](const View::Trait& trait) {
        if (!HasTraitWithValue(target, trait.Name(), trait.Unit()))
            AddTrait(target, trait.Name(), CopyUnit(trait.Unit(), factory), factory);
    });
}

const View::Property* FindProperty(const View::CompositeValue& composite, const Title& name) {
    const View::Property* found = nullptr;
    ForEach(composite, name, [&](const View::Property& property) { found = &property; });
    return found;
}

const View::Property* FindProperty(const View::Unit& unit, const Title& name) {
    return FindProperty(GetCompositeValue(unit), name);
}

Construction::Property* FindProperty(Construction::Unit& unit, const Title& name) {
    Construction::Property* found = nullptr;
    ForEach(GetCompositeValue(unit), name,
            [&](Construction::Property& property) { found = &property; });
    return found;
}

const View::Property& GetProperty(const View::Unit& unit, const Title& name) {
    return CheckFound(FindProperty(unit, name), name);
}

Construction::Property& GetProperty(Construction::Unit& unit, const Title& name) {
    return CheckFound(FindProperty(unit, name), name);
}

bool HasProperty(const View::Unit* unit, const Title& name) {
    return unit && FindProperty(*unit, name);
}

void AddProperty(Construction::Unit& unit, const Title& name,
                 std::unique_ptr<Construction::Unit> value, Construction::UnitFactory& factory) {
    GetCompositeValue(unit).Set(factory.CreateProperty(name, std::move(value)));
}

void AddProperty(Construction::Unit& unit, const Title& name, const View::Unit& source,
                 Construction::UnitFactory& factory) {
    AddProperty(unit, name, CopyUnit(source, factory), factory);
}

void AddStringProperty(Construction::Unit& unit, const Title& name, const Common::String& value,
                       Construction::UnitFactory& factory) {
    AddValueProperty(unit, name, value, factory);
}

void DeleteProperty(Construction::Unit& unit, const Title& name) {
    GetCompositeValue(unit).Remove(name);
}

std::unique_ptr<Construction::Unit> CopyCompositeOrCreate(const View::Unit* source,
                                                          Construction::UnitFactory& factory) {
    if (!source) return factory.CreateComposite();
    if (!IsComposite(*source))
        Detail::ThrowTypeMismatchError(ValueType::Composite, GetValueTypeIndex(*source));
    return CopyUnit(*source, factory);
}

bool IsArray(const View::Unit& unit) { return GetValueTypeIndex(unit) == ValueType::Array; }

bool IsComposite(const View::Unit& unit) { return GetValueTypeIndex(unit) == ValueType::Composite; }

bool IsSameKind(const View::Unit& a, const View::Unit& b) {
    return GetValueTypeIndex(a) == GetValueTypeIndex(b);
}

bool IsSearchable(const View::Unit& unit) { return IsArray(unit) && HasTrait(unit, "Searchable"); }

}  // namespace Por::Util
