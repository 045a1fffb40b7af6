#pragma once

#include "por/unit.h"

namespace Por::Util {

// Whether two units have the same value and the same traits, at every depth.
bool AreUnitsEqual(const View::Unit& a, const View::Unit& b);
bool AreUnitValuesEqual(const View::Unit& a, const View::Unit& b);  // without their own traits
bool AreTraitsEqual(const View::Unit& a, const View::Unit& b);

// Whether the target has an equal trait for each trait of the source.
bool AreTraitsIncluded(const View::Unit& source, const View::Unit& target);
bool HasEqualTrait(const View::Unit& unit, const View::Trait& searched);

}  // namespace Por::Util
