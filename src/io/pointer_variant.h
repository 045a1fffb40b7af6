#pragma once

#include <memory>

namespace VizOdiziv {

// An object for one who uses it and needn't know who owns it. A unique pointer hands the object
// over, a shared pointer shares it, Borrow leaves it with its owner, who must outlive the user.
template <class Object>
using PointerVariant = std::shared_ptr<Object>;

template <class Object>
PointerVariant<Object> Borrow(Object& object) {
    return {PointerVariant<Object>(), &object};
}

}  // namespace VizOdiziv
