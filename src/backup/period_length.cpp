/*
 * Looks up a unit's length in seconds, with its type as the index: type 3 gives 3600.
 */
#include "backup/period_length.h"

#include <iterator>

#include "core/common/safe_assert.h"

namespace Backup::Utils {

double GetPeriodUnitSeconds(uint32_t type) {
    constexpr double kMinute = 60, kHour = 60 * kMinute, kDay = 24 * kHour;
    constexpr double kUnits[] = {0.001, 1, kMinute, kHour, kDay, 7 * kDay, 30 * kDay, 365 * kDay};
    if (type < std::size(kUnits)) return kUnits[type];
    // Past the assertion, types from 8 up count as seconds.
    SAFE_ASSERT(!"unsupported time period type");
    return 1;
}

}  // namespace Backup::Utils
