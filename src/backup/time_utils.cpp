/*
 * Converts a time period to whole seconds, taking the unit's length from a table by the period's
 * type.
 */
#include "backup/time_utils.h"

#include <iterator>

#include "core/common/safe_assert.h"

namespace Backup::Utils {

int64_t GetPeriodSeconds(const Common::TimePeriod& period) {
    constexpr int64_t kMinute = 60, kHour = 60 * kMinute, kDay = 24 * kHour;
    constexpr int64_t kUnits[] = {1, kMinute, kHour, kDay, 7 * kDay, 30 * kDay, 365 * kDay};

    if (period.PeriodType == 0) return period.Value / 1000;  // milliseconds
    // The table starts at seconds, so type 3 reads index 2: two hours give 7200.
    if (period.PeriodType <= std::size(kUnits)) return period.Value * kUnits[period.PeriodType - 1];
    SAFE_ASSERT(!"unsupported time period type");
    return period.Value;
}

}  // namespace Backup::Utils
