#pragma once

#include <memory>
#include <utility>

#include "core/file/file_checks.h"

// Opening through a directory, which may be an i_dir, a ri_dir or a rio_dir. What can't be opened
// throws InvalidFile with the directory's error as the reason.
namespace VizOdiziv {

template <class Dir>
auto OpenFile(Dir& directory, const Common::String& name, uint8_t share_mode,
              Common::Here here = {}) {
    return EnsureOpenedFileObject(directory.OpenI(name, share_mode), directory, here);
}

template <class Dir>
std::unique_ptr<Dir> OpenDir(Dir& directory, const Common::String& name) {
    return EnsureOpenedFileObject(directory.OpenDir(name), directory);
}

// The directory that holds the file of that path, and the file's name.
template <class Dir>
std::pair<std::unique_ptr<Dir>, Common::String> OpenDirOfFile(Dir& directory,
                                                              const Common::String& path);

}  // namespace VizOdiziv
