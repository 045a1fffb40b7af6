#pragma once

#include "archive/items/readers/reference_resolver.h"
#include "archive/storages/incremental/bunch_cache.h"

namespace VizOdiziv::Incremental {

// The item of a backup. Its record and blobs are those that the newest bunch has, `data_bunch`; all
// below it lies in the backup's own one.
std::shared_ptr<ItemReader> CreateRootItemReader(std::shared_ptr<const BunchCache> bunches,
                                                 uint64_t data_bunch, uint64_t children_bunch,
                                                 const ItemDescriptor& backup,
                                                 std::shared_ptr<LinkResolver> resolver);

}  // namespace VizOdiziv::Incremental
