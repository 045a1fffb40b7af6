#include "core/process/unmount.h"

#include <sys/mount.h>

namespace Common {

bool UnmountPath(const std::string& path) { return umount2(path.c_str(), MNT_DETACH) == 0; }

}  // namespace Common
