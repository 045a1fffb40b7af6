#pragma once

#include <span>

namespace Por::Construction {

// The names and string values that the agent's records are full of.
extern const std::span<const char* const> kVocabularyNames;
extern const std::span<const char* const> kVocabularyValues;

}  // namespace Por::Construction
