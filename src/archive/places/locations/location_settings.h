#pragma once

#include "agent/backup_location.h"
#include "archive/items/open_parameters.h"

// What the agent's locations are told of how a session opens an archive.
namespace VizOdiziv {

// How fast and in which volumes the location is written.
StreamWriteSettings MakeOpenParameters(const ArchiveOpenParameters& parameters,
                                       Backup::BackupLocation& location);

// Fills the options from those for reading or for writing. Null when the session has none.
std::unique_ptr<Backup::BackupOptions> ConvertSessionOptions(
    const ArchiveOpenParameters& parameters, bool is_read, bool is_new_format,
    std::unique_ptr<Backup::BackupOptions> options);

Backup::OperationSettings CreateOperationSettings(const ArchiveOpenParameters& parameters,
                                                  bool is_read);

// ---- Callbacks, which decide what the agent does after an error

// Passes each event on. Without a target the agent stops at errors.
std::shared_ptr<Backup::Impl::ArchiveCallback> CreateArchiveCallback(
    std::shared_ptr<Backup::Impl::ArchiveCallback> target);

// The same, but a full disk ends the work at once: nobody is asked, and nobody waits.
std::shared_ptr<Backup::Impl::ArchiveCallback> CreateBreakOnDiskFull(
    std::shared_ptr<Backup::Impl::ArchiveCallback> target);

}  // namespace VizOdiziv
