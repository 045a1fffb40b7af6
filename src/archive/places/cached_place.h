#pragma once

#include "archive/places/archive_place.h"
#include "io/files/block_cache.h"

namespace VizOdiziv {

// Of the cache that each session has: the block that was used least recently goes first.
constexpr uint64_t kPlaceCacheBlockSize = 256 << 10;
constexpr uint64_t kPlaceCacheBlocks = 32;

// Reads streams that are opened with STREAM_CACHED through the cache, which is in memory. Copies on
// the disk of this machine are those of raw_stream_cache.h.
std::unique_ptr<ArchivePlace> CreateArchivePlaceWithCacheSupport(
    std::shared_ptr<ArchivePlace> place, std::shared_ptr<BlockCache> cache);

}  // namespace VizOdiziv
