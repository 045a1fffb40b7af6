#include "core/threads/system_info.h"

#include <unistd.h>

#include <algorithm>

namespace Common {

int32_t GetProcessorCount() { return static_cast<int32_t>(sysconf(_SC_NPROCESSORS_ONLN)); }

MemoryStatus GetMemoryStatus() {
    const uint64_t page = sysconf(_SC_PAGESIZE);
    const uint64_t total = page * sysconf(_SC_PHYS_PAGES);
    return {total, std::min(total, page * sysconf(_SC_AVPHYS_PAGES))};
}

}  // namespace Common
