#pragma once

#include "archive/places/archive_lock.h"
#include "archive/places/archive_place.h"
#include "archive/places/meta/archive_data.h"

// The place of archives that keep each stream in a file of its own:
//
//     site.qxf, site_dup.qxf       the archive's metadata, twice: which stream lies in which file
//     site_STREAM_GUID.qxf         a stream; written anew, it gets a new file
//     site_gen.qxf                 tells whether files were deleted since the metadata was saved
//
// meta/redundant_archive_data.h finds the last good state in the two copies, and frees older ones.
// Where that names files that are missing, the archive may have been copied while a backup was
// committed. Then the older of the two counts, if all its own files are there.
//
// Files that no metadata names any more are deleted by the next who opens the archive for writing,
// if nobody else uses it. New ones that a killed writer has left, which none ever named, stay.
namespace VizOdiziv {

// `data` is the archive's main file, there or not, and the name that of the archive. An archive
// that is read has to exist, else ArchiveMetadataNotFound is thrown.
//
// The lock is held. Take it before you look for the data: what is not there yet may be created by
// somebody else, and the first commit would then throw ArchiveLocked.
//
// A writer who misses a file of the archive waits a second and asks again before he believes it.
// The canceller ends the wait; without one he asks again at once, as readers do.
std::unique_ptr<ArchivePlace> CreateMappingArchivePlace(
    std::shared_ptr<AppArchiveData> data, const Common::String& archive_name,
    std::shared_ptr<BackupStreamAccessor> accessor, std::shared_ptr<ArchiveLock> lock,
    uint32_t mode, std::shared_ptr<Canceller> canceller = nullptr);

}  // namespace VizOdiziv
