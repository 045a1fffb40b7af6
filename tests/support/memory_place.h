#pragma once

#include <cstdlib>
#include <filesystem>

#include "archive/places/guarded_place.h"
#include "archive/places/multi_file_place.h"
#include "support/memory_streams.h"

namespace VizOdiziv {

// Where storages have their local copies of databases.
inline const int g_is_temp_directory_set =
    setenv("APP_TEMP_DIR", std::filesystem::temp_directory_path().c_str(), 0);

// The archive "site" in these streams, which log its calls and fail on demand. Any thread may use
// the place. Nobody else has the archive open, so it is locked for nobody.
inline std::shared_ptr<ArchivePlace> OpenMemoryPlace(const std::shared_ptr<MemoryStreams>& streams,
                                                     uint32_t mode) {
    return CreateThreadSafeArchivePlace(
        CreateMappingArchivePlace(OpenAppArchiveData(u"site", streams, false), u"site", streams,
                                  CreateArchiveNullLockFactory()->CreateLock(u""), mode));
}

}  // namespace VizOdiziv
