#include "por/copy_unit.h"

#include "por/array_utils.h"
#include "por/pairwise_walk.h"
#include "por/traits_and_properties.h"
#include "por/visit_unit.h"

namespace Por::Util {
namespace {

using Copy = std::unique_ptr<Construction::Unit>;
using PropertyCopy = std::unique_ptr<Construction::Property>;

Copy CopyValue(const View::Unit& source, Construction::UnitFactory& factory);

void CopyTraits(const View::Unit& source, Construction::Unit& copy,
                Construction::UnitFactory& factory) {
    ForEach(source.Traits(), [&](const View::Trait& trait) {
        copy.Traits().Add(factory.CreateTrait(trait.Name(), CopyUnit(trait.Unit(), factory)));
    });
}

Copy CopyElements(const View::ArrayValue& source, Construction::UnitFactory& factory) {
    Copy copy = factory.CreateArray();
    Construction::ArrayValue& target = GetArrayValue(*copy);
    ForEach(source,
            [&](const View::Unit& element) { target.PushBack(CopyUnit(element, factory)); });
    return copy;
}

PropertyCopy CopyProperty(const Title& name, const View::Unit& source,
                          Construction::UnitFactory& factory) {
    PropertyCopy copy = VisitUnit(source, [&](const auto& value) {
        if constexpr (requires { value.Get(); })
            return factory.CreateValueProperty(name, value.Get());
        else
            return factory.CreateProperty(name, CopyValue(source, factory));
    });
    CopyTraits(source, copy->Unit(), factory);
    return copy;
}

Copy CopyProperties(const View::CompositeValue& source, Construction::UnitFactory& factory) {
    const PropertyList properties(source);
    Copy copy = factory.CreateCompositeOfSize(properties.size());
    Construction::CompositeValue& target = GetCompositeValue(*copy);
    for (const auto& [name, unit] : properties) target.Set(CopyProperty(*name, *unit, factory));
    return copy;
}

// Without its traits
Copy CopyValue(const View::Unit& source, Construction::UnitFactory& factory) {
    return VisitUnit(
        source,
        Overloaded{[&](const View::NilValue&) { return factory.CreateNil(); },
                   [&](const View::ArrayValue& array) { return CopyElements(array, factory); },
                   [&](const View::CompositeValue& composite) {
                       return CopyProperties(composite, factory);
                   },
                   [&](const auto& plain) { return factory.Create(plain.Get()); }});
}

}  // namespace

std::unique_ptr<Construction::Unit> CopyUnit(const View::Unit& source,
                                             Construction::UnitFactory& factory) {
    Copy copy = CopyValue(source, factory);
    CopyTraits(source, *copy, factory);
    return copy;
}

}  // namespace Por::Util
