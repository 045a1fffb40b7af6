#pragma once

#include "dto/time_period.h"

namespace Backup::Utils {

// The length in whole seconds; a month has 30 days and a year 365.
int64_t GetPeriodSeconds(const Common::TimePeriod& period);

}  // namespace Backup::Utils
