#pragma once

#include "serialization/record.h"

namespace Common {

// The types: 0 milliseconds, 1 seconds, 2 minutes, 3 hours, 4 days, 5 weeks, 6 months, 7 years.
struct TimePeriod {
    static constexpr Serialization::RecordType kType{"Common::TimePeriod", 1};

    uint32_t PeriodType = 4;
    uint32_t Value = 0;

    static void VisitFields(auto& record, auto&& field) {
        field("PeriodType", record.PeriodType);
        field("Value", record.Value);
    }
    bool operator==(const TimePeriod&) const = default;
};

}  // namespace Common
