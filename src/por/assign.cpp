#include "por/assign.h"

#include "por/copy_unit.h"
#include "por/equal_units.h"
#include "por/for_each.h"
#include "por/module_error.h"
#include "por/value_type.h"
#include "por/visit_unit.h"

namespace Por::Util {
namespace {

void EnsureUnitsCanBeAssigned(const View::Unit& target, const View::Unit& source) {
    if (!AreTraitsIncluded(source, target)) throw ModuleError(Messages::DifferentTraits);
    if (GetValueTypeIndex(target) != GetValueTypeIndex(source))
        throw ModuleError(Messages::DifferentTypes);

    VisitUnits(
        target, source,
        Overloaded{[](const View::CompositeValue& properties,
                      const View::CompositeValue& source_properties) {
                       ForEach(source_properties, [&](const View::Property& from) {
                           if (!ForEach(properties, from.Name(), [&](const View::Property& to) {
                                   EnsureUnitsCanBeAssigned(to.Unit(), from.Unit());
                               }))
                               throw ModuleError(Messages::DifferentProperties);
                       });
                   },
                   [](const auto&, const auto&) {}});
}

// Neither unit may lie inside the other.
void AssignValue(Construction::Unit& target, const View::Unit& source,
                 Construction::UnitFactory& factory) {
    VisitUnits(target, source,
               Overloaded{[]<class T>(Construction::ScalarValue<T>& to,
                                      const View::ScalarValue<T>& from) { to.Set(from.Get()); },
                          []<class T>(Construction::ComplexValue<T>& to,
                                      const View::ComplexValue<T>& from) { to.Set(from.Get()); },
                          [&](Construction::ArrayValue& to, const View::ArrayValue& from) {
                              to.Clear();
                              ForEach(from, [&](const View::Unit& element) {
                                  to.PushBack(CopyUnit(element, factory));
                              });
                          },
                          [&](Construction::CompositeValue& to, const View::CompositeValue& from) {
                              ForEach(from, [&](const View::Property& property) {
                                  ForEach(to, property.Name(), [&](Construction::Property& own) {
                                      AssignValue(own.Unit(), property.Unit(), factory);
                                  });
                              });
                          },
                          [](auto&, const auto&) {}});  // two nils: other pairs have been refused
}

}  // namespace

void Assign(Construction::Unit& target, const View::Unit& source,
            Construction::UnitFactory& factory) {
    if (&target == &source) return;
    EnsureUnitsCanBeAssigned(target, source);

    // The source may be a part of the target, or the other way round.
    const bool has_parts = GetValueTypeIndex(source) >= ValueType::Array;
    const auto copy = has_parts ? CopyUnit(source, factory) : nullptr;
    AssignValue(target, copy ? *copy : source, factory);
}

}  // namespace Por::Util
