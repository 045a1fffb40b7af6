#pragma once

#include <cstdint>

#include "por/unit.h"

// The order in which traits are stored and written: by kind, then value, then traits. All give -1,
// 0 or 1.
//
// Don't hand it to std::sort or std::map: a NaN is after every double in both directions, so "not
// less" does not mean "equal", and units that differ in several traits can each be less than the
// next in a circle.
namespace Por::Util {

int32_t CompareUnits(const View::Unit& a, const View::Unit& b);
int32_t CompareUnitValues(const View::Unit& a, const View::Unit& b);  // without their own traits
int32_t CompareUnitTraits(const View::Unit& a, const View::Unit& b);

inline bool UnitLess(const View::Unit& a, const View::Unit& b) { return CompareUnits(a, b) == -1; }

}  // namespace Por::Util
