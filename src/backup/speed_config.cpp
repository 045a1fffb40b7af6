/*
 * Maps a speed setting to one signed number: 50 percent becomes -50, 2 kilobytes per second become
 * 2048.
 */
#include "backup/speed_config.h"

#include "backup/messages.h"
#include "core/common/tracing.h"

namespace Backup::Utils {

int64_t GetSpeedLimit(const ConfigurationManagement::SpeedConfiguration& setting) {
    const int64_t value = setting.Value;
    if (setting.Mode == 1) return value * 1024;
    // 100 percent is no limit, hence 0 and not -100.
    if (setting.Mode == 0 && value <= 100) return value == 100 ? 0 : -value;
    Common::TraceCommonError(3, Common::Error(Messages::IncorrectSpeedLimit));
    return 0;
}

}  // namespace Backup::Utils
