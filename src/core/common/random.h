#pragma once

#include <cstdint>

namespace Common {

// Fills the buffer with random bytes of the kernel. `blocking` asks for those of /dev/random, as
// keys need them, and gives false without that device; otherwise a missing device is only reported.
bool GetRandomBytes(void* buffer, uint32_t count, bool blocking);

}  // namespace Common
