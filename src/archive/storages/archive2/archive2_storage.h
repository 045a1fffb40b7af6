#pragma once

#include "archive/items/item_storage.h"
#include "archive/items/open_parameters.h"
#include "archive/places/archive_place.h"

namespace VizOdiziv {

// The storage "Archive2": the archive format, in two streams of a place. Opens nothing yet. The
// name counts only where the place can't tell that of the archive's data.
ItemStorage OpenArchive2Storage(const Common::String& archive_name,
                                const std::shared_ptr<ArchivePlace>& place, uint32_t mode,
                                const ArchiveOpenParameters& parameters);

// For archives in files "*.qxfx", which this agent can't open: always throws Archive3NotSupported.
[[noreturn]] void OpenArchive3Storage();

}  // namespace VizOdiziv
