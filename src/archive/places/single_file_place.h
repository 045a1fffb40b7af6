#pragma once

#include "archive/places/archive_lock.h"
#include "archive/places/archive_place.h"
#include "archive/places/locations/tape_slices.h"
#include "archive/places/meta/archive_data.h"

namespace VizOdiziv {

// The place of archives that are one file, as on tape. Each session appends its streams, one after
// the other, and ends with the archive's metadata, which says where they lie:
//
//     streams | metadata | end | streams | metadata | end | ...
//
// Only one stream can be written at a time. One that is replaced or deleted keeps its space.
//
// The last session that ended counts. What a killed one left behind it stays, and the next one goes
// on after that. A file in which none has ended is only taken, and emptied, in MODE_APPEND_NEW;
// otherwise StreamFormatNotRecognized is thrown.
//
// The place can be written in the append modes alone. The location is that of the data, or null;
// without a slice enumerator the archive isn't on tape.
//
// The lock is held. Take it before you look for the data: a file that is not there yet may be
// created by somebody else, and would then be emptied.
std::unique_ptr<ArchivePlace> CreateSingleStreamArchivePlace(
    std::shared_ptr<Backup::BackupLocation> location, std::shared_ptr<AppArchiveData> data,
    std::shared_ptr<ArchiveLock> lock, uint32_t mode, const Common::String& uri,
    std::shared_ptr<TapeSliceEnumerator> slices);

}  // namespace VizOdiziv
