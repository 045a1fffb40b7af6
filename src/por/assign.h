#pragma once

#include "por/unit_factory.h"

namespace Por::Util {

// Gives the target the source's value; it keeps its identity and its traits. An array gets copies
// of the source's elements in place of its own. A composite keeps the properties that the source
// lacks.
//
// Refused at every depth, before anything is changed: a source with traits (DifferentTraits) or
// properties (DifferentProperties) that the target lacks, and units of different kinds
// (DifferentTypes).
void Assign(Construction::Unit& target, const View::Unit& source,
            Construction::UnitFactory& factory);

}  // namespace Por::Util
