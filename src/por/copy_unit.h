#pragma once

#include <memory>

#include "por/unit_factory.h"

namespace Por::Util {

// A deep copy, traits included, whose every part the factory makes. It shares nothing with the
// source.
std::unique_ptr<Construction::Unit> CopyUnit(const View::Unit& source,
                                             Construction::UnitFactory& factory);

}  // namespace Por::Util
