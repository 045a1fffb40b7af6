#pragma once

#include "core/file/dir.h"

// Work on whole trees, over any kind of directory. Each gives its error and leaves the objects
// without one.
namespace Common {

// Creates the directory that the object stands for, and those above it, where they are missing. A
// file in its place is an error, and so is a link that leads to no directory.
Error MakeDirectoryTree(rio_dir& directory);

// Puts on the disk what was created, renamed or removed in a directory; a crash can't undo it then.
// The files' own Flush doesn't do that. Where the file system can't flush directories there is no
// error, but there is one for a directory that is in no file system, as in an archive.
Error FlushDirectory(i_dir& directory);

enum class TreeRemoval : uint32_t { Whole = 0, Contents = 1 };

// Removes a directory with all that it holds, or only what it holds. Goes on after an error and
// gives the first one. Of a symbolic link in its place only the link is removed; it has no contents
// to remove. `last_file` names a file of the directory that is kept until all else is gone.
Error RemoveDirectoryTree(rio_dir& directory, TreeRemoval removal = TreeRemoval::Whole,
                          const String& last_file = {});

}  // namespace Common
