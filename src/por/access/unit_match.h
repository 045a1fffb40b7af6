#pragma once

#include "por/unit.h"

namespace Por {

// Whether a unit fits a pattern, which is itself a unit:
// - a composite asks for its properties, each of which is a pattern; others may be there too;
// - a nil without traits accepts everything;
// - a trait is a rule and its unit the operand: a number with the traits "GreaterEqual" = 10 and
//   "LessEqual" = 20 accepts numbers of its kind from 10 to 20, and its own value does not count;
// - any other unit asks for an equal value.
// An unknown rule throws UnknownPattern, an operand that a rule cannot use PatternStructureMismatch
// or RangeMismatch, a missing bound ElementNotFound.
bool MatchUnit(const View::Unit& source, const View::Unit& pattern);

}  // namespace Por
