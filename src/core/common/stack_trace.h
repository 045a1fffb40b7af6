#pragma once

#include <string>
#include <vector>

namespace Common {

// The innermost 32 frames of the calling thread, one line each: module, function, offset, address.
// The first frame is that of this function.
std::vector<std::string> DumpStackTrace();

}  // namespace Common
