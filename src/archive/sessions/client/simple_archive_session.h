#pragma once

#include "archive/items/open_parameters.h"
#include "archive/sessions/archive_session.h"
#include "archive/sessions/session_bridge.h"
#include "tasks/canceller.h"

namespace VizOdiziv {

// Opens the archive. The session is cancelled with the canceller.
std::unique_ptr<ArchiveSession> CreateSimpleArchiveSession(
    std::shared_ptr<ArchiveSessionBridge> bridge, const Common::String& archive_name, uint32_t mode,
    const ArchiveOpenParameters& parameters, std::shared_ptr<Canceller> canceller);

}  // namespace VizOdiziv
