#pragma once

#include "archive/sessions/remote/request_executor.h"
#include "archive/sessions/session_bridge.h"

namespace VizOdiziv {

// The bridge of an archive session on another agent. It sends batches, too (session_bridge.h): they
// are encoded ahead, some at a time.
std::shared_ptr<ArchiveSessionBridge> CreateRemoteSessionBridge(
    std::unique_ptr<RemoteRequestExecutor> executor);

}  // namespace VizOdiziv
