#pragma once

#include "archive/items/item_storage.h"
#include "archive/items/open_parameters.h"
#include "archive/places/archive_place.h"

namespace VizOdiziv {

// The storage "Incremental" of older archives, which is only read: never with a writer. Without a
// reader the archive has none, or one that can't be read here.
ItemStorage OpenIncrementalStorage(const std::shared_ptr<ArchivePlace>& place, uint32_t mode,
                                   const ArchiveOpenParameters& parameters);

}  // namespace VizOdiziv
