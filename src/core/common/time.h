#pragma once

#include <cstdint>

namespace Common {

// The wall clock, in milliseconds since 1970 (UTC).
uint64_t GetCurrentTimeMs();

// What to add to a local time of today to get UTC, in milliseconds: negative east of Greenwich.
int64_t GetUtcOffsetMs();

}  // namespace Common
