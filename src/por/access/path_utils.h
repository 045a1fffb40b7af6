#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "por/unit_factory.h"

// The path of a unit below a root, in UTF-8: ".Options.Command" is property Command of property
// Options, ".Items.3" an element of an array, ".Plan^Is" the unit of a trait. The empty path is the
// root. Inside a name "&d;" stands for '.' and "&r;" for '^'. Of two equal separators in a row
// neither separates.
namespace Por::Util {

inline bool IsPathSeparator(char symbol) { return symbol == '.' || symbol == '^'; }

// Adds the name of a property, escaped.
void AppendToPath(std::string& path, std::string_view name);

// The unit at a path; null when there is none, or no root. An index past the end of an array throws
// OutOfRange, a trait that is missing or not unique TraitNotFound or TraitNotUnique.
const View::Unit* FindUnitByPath(const std::string& path, const View::Unit* root);

// The same for changes. No trait can be changed, so '^' reads like '.' here.
Construction::Unit* FindUnitByPath(const std::string& path, Construction::Unit* root);

// Cuts the last name off the path and tells whether it is that of a trait. An empty path and a lone
// separator stay as they are and give an empty name.
Title PopLastToken(std::string& path, bool* is_trait = nullptr);

// Places the unit at a path, where it replaces another, and gives the root: a new one when there
// was none, the unit itself for the empty path. Composites on the way are created. Here a path
// begins with '.', each '.' separates, and '^' belongs to the name. A path that cannot be used
// changes nothing.
std::shared_ptr<Construction::Unit> PutUnitInLocation(std::shared_ptr<Construction::Unit> root,
                                                      std::unique_ptr<Construction::Unit> unit,
                                                      const std::string& path,
                                                      Construction::UnitFactory& factory);

// Removes the property at a path, if there is one. An element of an array throws TypeMismatch.
void RemoveUnitAtPath(Construction::Unit& root, const std::string& path);

}  // namespace Por::Util
