#pragma once

#include <cstdint>
#include <string>

#include "core/file/posix_descriptor.h"

constexpr uint32_t kUnreadableFile = 2;

// Opens a file that keeps secrets. It has to belong to the user who runs the agent, root, and
// nobody else may have any right to it: otherwise this throws. Gives none where there is no file.
Common::Descriptor OpenSecretFile(const std::string& path);
