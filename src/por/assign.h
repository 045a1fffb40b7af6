#pragma once

#include "por/unit_factory.h"

namespace Por::Util {

// Gives the target the source's value; it keeps its identity and its traits. Units of different
// kinds (0xfa0011) and a source with traits that the target lacks (0xfa0012) are refused, at every
// depth, before anything is changed.
void Assign(Construction::Unit& target, const View::Unit& source,
            Construction::UnitFactory& factory);

}  // namespace Por::Util
