#pragma once

#include "core/file/dir.h"

// Whether an entry is there. Only a missing one gives false: one that can't be examined throws.
namespace VizOdiziv {

// Gives the entry of that name, standing on it, or none when there is none. A symbolic link counts
// by itself, wherever it leads: following it is not supported. Throws CannotFindFile.
std::unique_ptr<Common::i_dir::iterator> FindFileObject(Common::i_dir& directory,
                                                        const Common::String& name,
                                                        bool follow_links = false);

// True for an entry of any kind but a directory.
bool DoesFileExist(Common::i_dir& directory, const Common::String& path, bool follow_links = false);

// True for a directory that can be listed.
bool DoesDirectoryExist(Common::i_dir& directory);
bool DoesDirectoryExist(Common::i_dir& directory, const Common::String& path);

}  // namespace VizOdiziv
