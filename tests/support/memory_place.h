#pragma once

#include "archive/places/guarded_place.h"
#include "archive/places/multi_file_place.h"
#include "support/memory_streams.h"
#include "support/temp_directory.h"  // storages have their local copies of databases there

namespace VizOdiziv {

// The archive "site" in these streams, which log its calls and fail on demand. Any thread may use
// the place. Nobody else has the archive open, so it is locked for nobody.
inline std::shared_ptr<ArchivePlace> OpenMemoryPlace(const std::shared_ptr<MemoryStreams>& streams,
                                                     uint32_t mode) {
    return CreateThreadSafeArchivePlace(
        CreateMappingArchivePlace(OpenAppArchiveData(u"site", streams, false), u"site", streams,
                                  CreateArchiveNullLockFactory()->CreateLock(u""), mode));
}

}  // namespace VizOdiziv
