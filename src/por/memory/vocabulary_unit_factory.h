#pragma once

#include <memory>

#include "por/unit_factory.h"

namespace Por::Construction {

// A factory whose units share the names and texts that most records are full of instead of copying
// them. Threads may share it, and units outlive it.
std::unique_ptr<UnitFactory> CreateVocabularyUnitFactory();

// The process-wide one, which the accessors by path use.
UnitFactory& GetDefaultVocabularyUnitFactory();

}  // namespace Por::Construction
