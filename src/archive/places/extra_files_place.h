#pragma once

#include "archive/places/raw_archive_access.h"
#include "archive/places/slice_accessor.h"

namespace VizOdiziv {

// How the archive of an application is locked.
enum class LockMode : uint32_t { None = 0, ArchiveManager = 1, ArchiveManagerWithFlag = 2 };

// Shows what an application has left in a backup as an archive that is only read: each of its extra
// files is a stream, and "metadata.sqlite" the only database of a storage "SqliteRanked".
std::shared_ptr<RawArchiveAccessEnvironment> CreateRawArchiveAccessEnvironmentOverAaib(
    const std::string& application_id, std::shared_ptr<SliceAccessor> slice,
    Core::ComponentContainer& components, std::shared_ptr<StorageFactory> storage_factory,
    LockMode lock_mode);

}  // namespace VizOdiziv
