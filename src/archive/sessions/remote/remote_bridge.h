#pragma once

#include "archive/sessions/remote/request_executor.h"
#include "archive/sessions/session_bridge.h"
#include "tasks/speed_limiter.h"

namespace VizOdiziv {

// The bridge of an archive session on another agent. It sends batches, too (session_bridge.h): they
// are encoded ahead, some at a time, and go out no faster than the limiter wants.
std::shared_ptr<ArchiveSessionBridge> CreateRemoteSessionBridge(
    std::unique_ptr<RemoteRequestExecutor> executor,
    std::shared_ptr<RemotingUtils::SpeedLimitator> limiter = RemotingUtils::CreateSpeedLimitator());

}  // namespace VizOdiziv
