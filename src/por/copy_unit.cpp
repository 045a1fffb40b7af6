#include "por/copy_unit.h"

#include "por/array_utils.h"
#include "por/for_each.h"
#include "por/utils.h"
#include "por/value_dispatch.h"

namespace Por::Util {
namespace {

using Copy = std::unique_ptr<Construction::Unit>;

Copy CopyElements(const View::ArrayValue& source, Construction::UnitFactory& factory) {
    Copy copy = factory.CreateArray();
    Construction::ArrayValue& target = GetArrayValue(*copy);
    ForEach(source,
            [&](const View::Unit& element) { target.PushBack(CopyUnit(element, factory)); });
    return copy;
}

Copy CopyProperties(const View::CompositeValue& source, Construction::UnitFactory& factory) {
    Copy copy = factory.CreateComposite();
    Construction::CompositeValue& target = GetCompositeValue(*copy);
    ForEach(source, [&](const View::Property& property) {
        target.Set(factory.CreateProperty(property.Name(), CopyUnit(property.Unit(), factory)));
    });
    return copy;
}

}  // namespace

std::unique_ptr<Construction::Unit> CopyUnit(const View::Unit& source,
                                             Construction::UnitFactory& factory) {
    Copy copy = VisitUnit(
        source,
        Overloaded{[&](const View::NilValue&) { return factory.CreateNil(); },
                   [&](const View::ArrayValue& array) { return CopyElements(array, factory); },
                   [&](const View::CompositeValue& composite) {
                       return CopyProperties(composite, factory);
                   },
                   [&](const auto& plain) { return factory.Create(plain.Get()); }});
    ForEach(source.Traits(), [&](const View::Trait& trait) {
        copy->Traits().Add(factory.CreateTrait(trait.Name(), CopyUnit(trait.Unit(), factory)));
    });
    return copy;
}

}  // namespace Por::Util
