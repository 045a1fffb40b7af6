#pragma once

#include <ostream>
#include <string>

#include "por/unit.h"

namespace Por::Util {

// The tree as indented text for messages and traces, a line for each unit:
//
//      Root (Composite)
//        [Is (Common::String) = Demo]
//        Count (j) = 7
//
// Secrets read "<hidden>", those in URIs too. Of a long string only the beginning is there.
Common::String UnitToString(const View::Unit& unit);

// A unit with the trait "Obscured", or a property named like a password.
bool IsSecret(const Title& name, const View::Unit& unit);

// Without `newline` everything goes on one line.
void PrintUnit(const View::Unit& unit, const std::string& indent, std::ostream& out, bool newline);

}  // namespace Por::Util
