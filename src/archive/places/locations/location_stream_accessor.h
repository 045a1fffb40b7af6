#pragma once

#include "archive/places/backup_stream.h"

namespace VizOdiziv {

// The streams of a location that the agent serves, each with its own archive data. Their list is
// always empty.
//
// Each call that opens or creates one sets the format in the location's options. So one thread at a
// time, with the location to itself.
std::unique_ptr<BackupStreamAccessor> CreateLocationStreamAccessor(
    std::shared_ptr<Backup::BackupLocation> location, const StreamWriteSettings& settings);

}  // namespace VizOdiziv
