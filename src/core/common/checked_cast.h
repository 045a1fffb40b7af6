#pragma once

#include <utility>

#include "core/common/error.h"
#include "core/common/messages.h"

namespace Common {

// The same number in another integer type; throws ValueOutOfRange when it doesn't fit.
template <class Target, class Source>
Target CheckedCast(Source value, Here here = {}) {
    if (!std::in_range<Target>(value))
        throw Error(RaisedText(Messages::ValueOutOfRange, here), value, sizeof(Source),
                    sizeof(Target));
    return static_cast<Target>(value);
}

}  // namespace Common
