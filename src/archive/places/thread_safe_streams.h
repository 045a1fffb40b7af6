#pragma once

#include "archive/places/backup_stream.h"

namespace VizOdiziv {

// For several threads, which call the accessor and all streams that it opens one at a time. Their
// files, and what EnumStreams gives, are used without this lock.
std::unique_ptr<BackupStreamAccessor> CreateThreadSafeBackupStreamAccessor(
    std::shared_ptr<BackupStreamAccessor> accessor);

}  // namespace VizOdiziv
