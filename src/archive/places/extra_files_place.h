#pragma once

#include "archive/places/archive_manager_lock.h"
#include "archive/places/raw_archive_access.h"
#include "archive/places/slice_accessor.h"

namespace VizOdiziv {

// Shows what an application has left in a backup as an archive that is only read: each of its extra
// files is a stream, and "metadata.sqlite" the only database of a storage "SqliteRanked".
std::shared_ptr<RawArchiveAccessEnvironment> CreateRawArchiveAccessEnvironmentOverAaib(
    const std::string& application_id, std::shared_ptr<SliceAccessor> slice,
    Core::ComponentContainer& components, std::shared_ptr<StorageFactory> storage_factory,
    LockMode lock_mode);

}  // namespace VizOdiziv
