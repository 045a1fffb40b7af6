#pragma once

#include <string>

namespace Common {

// The absolute path of the file that holds this code: the module, or a program that links it. Empty
// when it can't be found.
std::string GetModuleFilePath();

}  // namespace Common
