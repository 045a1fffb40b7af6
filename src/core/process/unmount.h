#pragma once

#include <string>

namespace Common {

// Detaches the file system mounted there at once, even while it is in use. False with errno set
// when that fails.
bool UnmountPath(const std::string& path);

}  // namespace Common
