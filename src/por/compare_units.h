#pragma once

#include <cstdint>

#include "por/unit.h"

// The total order of units, in which traits are stored and written: kind, then value, then traits.
// All give -1, 0 or 1. A NaN is after every double in both directions, so "not less" does not mean
// "equal": don't hand this order to std::sort or std::map.
namespace Por::Util {

int32_t CompareUnits(const View::Unit& a, const View::Unit& b);
int32_t CompareUnitValues(const View::Unit& a, const View::Unit& b);  // without their own traits
int32_t CompareUnitTraits(const View::Unit& a, const View::Unit& b);

inline bool UnitLess(const View::Unit& a, const View::Unit& b) { return CompareUnits(a, b) == -1; }

}  // namespace Por::Util
