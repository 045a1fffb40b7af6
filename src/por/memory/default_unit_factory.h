#pragma once

#include "por/unit_factory.h"

namespace Por::Util {

// The process-wide factory of plain units, for callers that bring none of their own.
Construction::UnitFactory& GetDefaultUnitFactory();

}  // namespace Por::Util
