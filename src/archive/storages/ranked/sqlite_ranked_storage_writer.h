#pragma once

#include "archive/items/item_storage.h"
#include "archive/items/open_parameters.h"
#include "archive/places/archive_place.h"

namespace VizOdiziv {

// The storage "SqliteRanked" for every mode but reading; one that isn't there yet is begun. One of
// the first layout is carried over to that of today.
ItemStorage OpenSqliteRankedStorageForModifying(const std::shared_ptr<ArchivePlace>& place,
                                                uint32_t mode,
                                                const ArchiveOpenParameters& parameters);

}  // namespace VizOdiziv
