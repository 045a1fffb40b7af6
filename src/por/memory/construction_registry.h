#pragma once

#include "core/text/utf16.h"
#include "por/memory/unit_builder.h"

namespace Por {

// Adds a type's traits and default properties to the open composite.
using ConstructionStep = Util::UnitBuilderHandle(const Util::UnitBuilderHandle& builder);

// Keeps the step under the type's name, in place of an earlier one. Called while the module loads;
// nothing reads the steps so far.
void RegisterConstructionFunction(const Common::String& type_name, ConstructionStep* step);

}  // namespace Por
