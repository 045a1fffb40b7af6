#pragma once

#include "por/for_each.h"
#include "por/visit_unit.h"

// Describes a unit to a walker piece by piece, in the order in which units are stored: the value,
// then the traits. The elements of an array and the properties of a composite follow it, each of
// them, like each trait, a whole unit. A walker has these functions:
//
//     Begin()  End()                  around each unit
//     Property(name)  Trait(name)     before the unit of that property or trait
//     Nil()  Array()  Composite()     the value of these kinds
//     Value(value)                    any other, as its plain type: bool, uint8_t ... Common::Error
namespace Por::Util {

template <class Walker>
void WalkUnitContent(const View::Unit& unit, Walker& walker);

template <class Walker>
void WalkUnitHierarchy(const View::Unit& unit, Walker& walker) {
    walker.Begin();
    WalkUnitContent(unit, walker);
    walker.End();
}

// Leaves out the Begin and End of the unit itself.
template <class Walker>
void WalkUnitContent(const View::Unit& unit, Walker& walker) {
    VisitUnit(unit, Overloaded{[&](const View::NilValue&) { walker.Nil(); },
                               [&](const View::ArrayValue& elements) {
                                   walker.Array();
                                   ForEach(elements, [&](const View::Unit& element) {
                                       WalkUnitHierarchy(element, walker);
                                   });
                               },
                               [&](const View::CompositeValue& properties) {
                                   walker.Composite();
                                   ForEach(properties, [&](const View::Property& property) {
                                       walker.Property(property.Name());
                                       WalkUnitHierarchy(property.Unit(), walker);
                                   });
                               },
                               [&](const auto& plain) { walker.Value(plain.Get()); }});
    ForEach(unit.Traits(), [&](const View::Trait& trait) {
        walker.Trait(trait.Name());
        WalkUnitHierarchy(trait.Unit(), walker);
    });
}

}  // namespace Por::Util
