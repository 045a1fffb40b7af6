#pragma once

#include <cstdint>

namespace Common {

int32_t GetProcessorCount();  // online

struct MemoryStatus {
    uint64_t total;  // bytes of physical memory
    uint64_t available;
};

MemoryStatus GetMemoryStatus();

}  // namespace Common
