#pragma once

#include "io/buffer.h"

namespace VizOdiziv {

// Keeps blocks of bytes that its clients, readers of files, have read. Each client sees only its
// own blocks. May be used by several threads.
class BlockCache {
public:
    virtual ~BlockCache() = default;

    virtual uint64_t GetBlockLength() const = 0;  // no block is longer

    virtual uint32_t RegisterClient() = 0;
    virtual void UnregisterClient(uint32_t client) = 0;  // drops its blocks

    // Copies bytes of a block, or gives false when it isn't there. Throws IncorrectBlockPosition
    // when it is too short.
    virtual bool ReadBlock(uint32_t client, uint32_t block, void* buffer, uint64_t offset,
                           uint64_t size) = 0;

    // Replaces an earlier block of that number. An empty one is not kept.
    virtual void SaveBlock(uint32_t client, uint32_t block, std::unique_ptr<Buffer> data) = 0;
};

// A cache for so many blocks, 0 being no limit. A new one takes the place of the least recently
// used. That of an archive session: archive/places/cached_place.h.
std::unique_ptr<BlockCache> CreateLruBlockCache(uint64_t block_length, uint64_t capacity);

}  // namespace VizOdiziv
