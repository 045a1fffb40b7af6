#pragma once

#include <span>

namespace ScheduleManagement {

// The names of the types that schedules consist of. The module has no records of these types.
std::span<const char* const> GetTypeNames();

}  // namespace ScheduleManagement
