#pragma once

#include <functional>

#include "archive/places/archive_lock.h"
#include "archive/places/archive_place.h"
#include "archive/places/locations/tape_slices.h"
#include "archive/places/meta/archive_data.h"

namespace VizOdiziv {

// Deletes what the storage in a place holds, for a whole archive that is to go. The name is that of
// its data.
using StorageRemover = std::function<void(ArchivePlace& place, const Common::String& name)>;

// The place of archives whose streams are files of the same names, without metadata of its own.
// What is written is there at once; a commit adds nothing. Once somebody else has changed a stream
// that is open for writing, or put another in its place, writing and flushing it are ArchiveLocked.
//
// With `is_cached`, streams opened as STREAM_CACHED, like "site.qxf.meta", are read from a copy on
// this machine, unless it can't be made. Those of archives "*.qxfx" have none.
//
// The lock is held.
std::unique_ptr<ArchivePlace> CreateRawStreamArchivePlace(
    std::shared_ptr<AppArchiveData> data, std::shared_ptr<BackupStreamAccessor> accessor,
    std::shared_ptr<TapeSliceEnumerator> slices, std::shared_ptr<ArchiveLock> lock, uint32_t mode,
    bool is_cached, StorageRemover remover);

// For those who know only the outermost place around one of this kind; without one these do
// nothing.

// Keeps a copy of the cached stream as it is now, under the next number and the prefix, if the
// cache has a file "archive_cache.config" that asks for it.
void DumpCachedRawStream(ArchivePlace& place, const Common::String& name,
                         const Common::String& prefix);

std::shared_ptr<ArchiveLock> FindRawStreamLock(ArchivePlace& place);  // or null

// The name of the archive's data, whatever its user calls the archive.
std::optional<Common::String> FindRawStreamName(ArchivePlace& place);

}  // namespace VizOdiziv
