#pragma once

#include <cstdint>

namespace Common {

// The name of a file system by the number that statfs gives, such as "btrfs"; "" for an unknown
// one. All of ext2, ext3 and ext4 are "ext2".
const char* GetFileSystemName(uint32_t magic);

}  // namespace Common
