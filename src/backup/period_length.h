#pragma once

#include "dto/time_period.h"

namespace Backup::Utils {

// A unit of time in seconds; a month has 30 days and a year 365.
double GetPeriodUnitSeconds(uint32_t type);

// The length in whole seconds.
inline int64_t GetPeriodSeconds(const Common::TimePeriod& period) {
    return static_cast<int64_t>(period.Value * GetPeriodUnitSeconds(period.PeriodType));
}

}  // namespace Backup::Utils
