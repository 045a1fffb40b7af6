#pragma once

#include "dto/agent_settings.h"

namespace Backup::Utils {

// The limit in the form that SpeedLimitator::SetSpeedLimit takes: bytes per second, or minus a
// percentage, or 0 for none. The setting is a percentage (mode 0) or kilobytes per second (mode 1);
// one that is neither is traced and limits nothing.
int64_t GetSpeedLimit(const ConfigurationManagement::SpeedConfiguration& setting);

}  // namespace Backup::Utils
