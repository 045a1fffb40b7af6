#pragma once

#include "core/file/file.h"
#include "io/files/block_cache.h"
#include "io/pointer_variant.h"

namespace VizOdiziv {

// Reads a file in whole blocks, which the cache keeps until it needs the room or this object goes.
// The position is the object's own, the size that of the file when it was wrapped. Any position
// can be sought; a read before the start fails, past the end there is nothing.
std::unique_ptr<Common::ri_file> CreateCachedRIFile(PointerVariant<Common::ri_file> file,
                                                    std::shared_ptr<BlockCache> cache);

}  // namespace VizOdiziv
