#pragma once

#include <memory>

#include "agent/backup_location.h"

// What the agent does after an error while it works on archive data that it has opened, or on tape.
// An error that it gives back, a full disk too, ends the session, and the archive shows what it
// showed before (docs/sessions.md).
namespace VizOdiziv {

// Passes each event on. Without a target the agent stops at errors.
std::shared_ptr<Backup::Impl::ArchiveCallback> CreateArchiveCallback(
    std::shared_ptr<Backup::Impl::ArchiveCallback> target);

// The same, but a full disk ends the work at once: nobody is asked, and nobody waits.
std::shared_ptr<Backup::Impl::ArchiveCallback> CreateBreakOnDiskFull(
    std::shared_ptr<Backup::Impl::ArchiveCallback> target);

}  // namespace VizOdiziv
