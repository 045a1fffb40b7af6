#pragma once

#include <functional>

#include "core/text/utf16.h"

namespace Por {

class Unit;

// Writes a rule of MatchUnit (por/access/unit_match.h) into a pattern, at the place that it is
// given: pattern["Ids"].Match(ValueIncludedInArray(id));
using MatchTraitPattern = std::function<void(Unit& pattern)>;

// Asks for units with the trait "Is" of this value: objects of a type. Where the pattern has no
// unit it gets an empty composite.
MatchTraitPattern Is(const Common::String& type_name);
MatchTraitPattern Is(const char* type_name);

// Asks for arrays that hold the string. An empty array replaces what the pattern has there.
MatchTraitPattern ValueIncludedInArray(const Common::String& value);

}  // namespace Por
