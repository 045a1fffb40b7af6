#pragma once

#include "core/file/dir.h"

namespace VizOdiziv {

// Opens the directory of that path. It and those above it are created where they are missing.
std::unique_ptr<Common::rio_dir> CreateDirectoryRecursively(Common::rio_dir& parent,
                                                            const Common::String& path);

}  // namespace VizOdiziv
