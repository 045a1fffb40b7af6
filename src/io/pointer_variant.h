#pragma once

#include <memory>

namespace VizOdiziv {

// For a parameter whose user needn't know who owns the object: a unique pointer hands it over, a
// shared pointer shares it, Borrow leaves it with its owner, which must outlive the user.
template <class Object>
using PointerVariant = std::shared_ptr<Object>;

template <class Object>
PointerVariant<Object> Borrow(Object& object) {
    return {PointerVariant<Object>(), &object};
}

}  // namespace VizOdiziv
