#pragma once

#include "archive/items/item_storage.h"
#include "archive/items/open_parameters.h"
#include "archive/places/archive_place.h"

namespace VizOdiziv {

// The storage "SqliteRanked" of an archive. With neither a reader nor a writer it has none, or one
// that can't be read here.
ItemStorage OpenSqliteRankedStorage(const std::shared_ptr<ArchivePlace>& place, uint32_t mode,
                                    const ArchiveOpenParameters& parameters);

}  // namespace VizOdiziv
