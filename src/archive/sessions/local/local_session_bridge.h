#pragma once

#include "archive/places/access_strategy.h"
#include "archive/sessions/session_bridge.h"

namespace VizOdiziv {

// Serves a session over an archive that this process can reach.
std::shared_ptr<ArchiveSessionBridge> CreateLocalArchiveSessionBridge(
    std::shared_ptr<ArchivePlaceAccessEnvironment> environment);

}  // namespace VizOdiziv
