#pragma once

#include "core/file/dir.h"

namespace Common {

// The attribute flags that the file system keeps of an entry: on POSIX the inode flags. Each gives
// the error of the operation and leaves the object without one.
Error GetFileFlags(i_dir& directory, i_dir::iterator& entry, uint32_t& flags);

// The same through requests that no directory or file of this module answers.
Error GetEntryFlags(o_dir& directory, const String& name, uint32_t& flags);
Error SetEntryFlags(o_dir& directory, const String& name, uint32_t flags);
Error SetFileFlags(file_object& file, uint32_t flags);

}  // namespace Common
