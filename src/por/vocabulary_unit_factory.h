#pragma once

#include <memory>

#include "por/unit_factory.h"

namespace Por::Construction {

// A factory whose units share the names of their traits and properties, and the texts that many
// units hold, instead of copying them. Threads may share it.
std::unique_ptr<UnitFactory> CreateVocabularyUnitFactory();

// The process-wide one, which the accessors by path use.
UnitFactory& GetDefaultVocabularyUnitFactory();

}  // namespace Por::Construction
