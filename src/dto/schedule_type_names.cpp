#include "dto/schedule_type_names.h"

namespace ScheduleManagement {

std::span<const char* const> GetTypeNames() {
    // clang-format off
    static constexpr const char* names[] = {
        "TimeOfDay", "Date", "RepeatDuringDay", "DailyCalendar", "WeeklyCalendar", "MonthlyDate",
        "MonthlyDayOfWeek", "MonthlyPeriodicDatePeriodic", "MonthlyPeriodicDateMask",
        "MonthlyPeriodicDayOfWeek", "MonthlyMaskDatePeriodic", "LogonAlarm", "LogoffAlarm",
        "TimeDistributionParameters", "TimeAlarm", "StartupAlarm", "ShutdownAlarm", "RebootAlarm",
        "PowerOffAlarm", "SpaceChangeAlarm", "TimeSinceTaskFinishedAlarm",
        "TimeSinceLastPolicyBackupAlarm", "OnceAlarm", "ApplicationInstallAlarm",
        "EventLogMessageAlarm", "CustomAlarm", "OnceADayCondition", "AllUsersIdleCondition",
        "DestinationAvailableCondition", "TimeIntervalCondition", "AllLoggedOffCondition",
        "TimeSinceLastPolicyBackupCondition", "OnceInLifeCondition", "PowerCablePluggedInCondition",
        "NotOnMeteredConnectionCondition", "NotOnBannedWiFiCondition",
        "BatteryLevelEnoughCondition", "IPRangesMatchedCondition", "Schedule", "Capabilities"};
    // clang-format on
    return names;
}

}  // namespace ScheduleManagement
