#pragma once

#include <memory>
#include <utility>

#include "por/array_utils.h"
#include "por/traits_and_properties.h"

// Units in short:
//
//     Composite("list", Array(Make(1), Make(2)), "none", With(Make(), "trait", Make(3)))
namespace Por {

using UnitPtr = std::unique_ptr<Construction::Unit>;

inline Construction::UnitFactory& Factory() {
    static const auto factory = Construction::CreateInMemoryUnitFactory();
    return *factory;
}

inline UnitPtr Make() { return Factory().CreateNil(); }
template <class T>
UnitPtr Make(const T& value) {
    return Factory().Create(value);
}
inline UnitPtr Make(const char16_t* text) { return Factory().CreateString(text); }

template <class... Elements>
UnitPtr Array(Elements... elements) {
    auto array = Factory().CreateArray();
    (AddArrayElement(*array, std::move(elements)), ...);
    return array;
}

inline UnitPtr Composite() { return Factory().CreateComposite(); }
template <class... More>
UnitPtr Composite(const Title& name, UnitPtr value, More... more) {
    auto composite = Composite(std::move(more)...);
    Util::AddProperty(*composite, name, std::move(value), Factory());
    return composite;
}

inline UnitPtr With(UnitPtr unit, const Title& trait, UnitPtr value) {
    Util::AddTrait(*unit, trait, std::move(value), Factory());
    return unit;
}

}  // namespace Por
