#pragma once

#include "agent/backup_location.h"
#include "archive/items/open_parameters.h"

// What the agent's locations are told of how a session opens an archive.
namespace VizOdiziv {

// How fast and in which volumes the location is written.
StreamWriteSettings MakeStreamWriteSettings(const ArchiveOpenParameters& parameters,
                                            Backup::BackupLocation& location);

// Fills the options from those for reading or for writing. Null when the session has none.
std::unique_ptr<Backup::BackupOptions> ConvertSessionOptions(
    const ArchiveOpenParameters& parameters, bool is_read, bool is_new_format,
    std::unique_ptr<Backup::BackupOptions> options);

Backup::OperationSettings CreateOperationSettings(const ArchiveOpenParameters& parameters,
                                                  bool is_read);

}  // namespace VizOdiziv
