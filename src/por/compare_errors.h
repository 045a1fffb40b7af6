#pragma once

#include <compare>

#include "core/common/error.h"

namespace Por::Util {

// The order of errors: by the codes along both chains, the outermost first, then by the parameters,
// those of the innermost errors first. Texts and places of errors don't count, nor does the last
// parameter of an error, which names the module that raised it.
std::strong_ordering CompareErrors(const Common::Error& a, const Common::Error& b);

}  // namespace Por::Util
