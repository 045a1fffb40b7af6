/*
 * Reads the system clock and the offset of the local time zone that is in force now.
 */
#include "core/common/time.h"

#include <chrono>
#include <ctime>

namespace Common {

uint64_t GetCurrentTimeMs() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

int64_t GetUtcOffsetMs() {
    const std::time_t now = std::time(nullptr);
    std::tm local = {};
    localtime_r(&now, &local);
    // tm_gmtoff counts seconds east of UTC: two hours east, 7200, become -7200000.
    return int64_t{-1000} * local.tm_gmtoff;
}

}  // namespace Common
