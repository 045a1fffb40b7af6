#pragma once

#include "archive/items/open_parameters.h"
#include "archive/places/backup_stream.h"

namespace VizOdiziv {

// The streams of one archive on a tape that can hold many. The tape names them itself, so a created
// one gets another name than it was asked for, and none can be renamed. Each call that opens or
// creates one also names the tape set, by the session's pattern.
//
// One thread at a time.
std::unique_ptr<BackupStreamAccessor> CreateTapeStreamAccessor(
    std::shared_ptr<Backup::BackupLocation> location,
    std::shared_ptr<Backup::MultiFullArchiveFactory> tape, const StreamWriteSettings& settings,
    const Common::String& archive_name, const ArchiveOpenParameters& parameters);

}  // namespace VizOdiziv
