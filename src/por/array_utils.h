#pragma once

#include <cstdint>
#include <memory>

#include "por/unit.h"

namespace Por {

// Of a unit that is no array: size 0, no element, not included, and AddArrayElement drops the new
// element. An index past the end throws OutOfRange.
uint64_t GetArraySize(const View::Unit& unit);
const View::Unit* GetArrayElement(const View::Unit& unit, uint64_t index);
Construction::Unit* GetArrayElement(Construction::Unit& unit, uint64_t index);
void AddArrayElement(Construction::Unit& unit, std::unique_ptr<Construction::Unit> element);
bool IsIncludedInArray(const View::Unit& array, const View::Unit& searched);
bool IsValueIncludedInArray(const View::Unit& array, const View::Unit& searched);

// The array value of a unit; any other kind throws TypeMismatch.
const View::ArrayValue& GetArrayValue(const View::Unit& unit);
Construction::ArrayValue& GetArrayValue(Construction::Unit& unit);

}  // namespace Por
