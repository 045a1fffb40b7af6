#pragma once

#include "serialization/record.h"

namespace Common {

// The agent gives the type its meaning; here it is only carried.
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
