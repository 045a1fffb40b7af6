#pragma once

#include "core/file/dir.h"

// Work on whole files and trees, over any kind of file and directory. Each gives its error and
// leaves the objects without one.
namespace Common {

// Copies from the position of the source to its end, without a flush. A null file is an error. A
// block that fails does not count as copied.
Error SimpleCopyFile(i_file* source, o_file* destination, size_t block_size,
                     uint64_t* copied = nullptr);

// Creates the directory that the object stands for, and those above it, where they are missing. A
// file in its place is an error.
Error MakeDirectoryTree(rio_dir& directory);

enum class TreeRemoval : uint32_t { Whole = 0, Contents = 1 };

// Removes a directory with all that it holds, or only what it holds. Goes on after an error and
// gives the first one. Of a symbolic link in its place only the link is removed; it has no contents
// to remove.
Error RemoveDirectoryTree(rio_dir& directory, TreeRemoval removal = TreeRemoval::Whole);

}  // namespace Common
