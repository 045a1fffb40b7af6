#pragma once

#include <memory>

#include "core/common/error.h"
#include "io/buffer.h"

namespace VizOdiziv::Concurrency {

// Bounds the memory that a data pipeline keeps in flight. A producer reserves a chunk, waiting
// while the pool is full, and then makes buffers out of its reservation. Any thread may call the
// pool and its chunks; what was handed out keeps the pool alive.
//
//     const auto chunk = pool->Reserve(2 * block_size);
//     Send(chunk->ObtainBuffer(block_size));
class MemoryPool {
public:
    // Bytes reserved until the chunk and all of its buffers are gone.
    class Chunk {
    public:
        // The bytes return to the chunk with the buffer. Both calls throw "Not enough memory." when
        // so many are not left.
        virtual std::shared_ptr<Buffer> ObtainBuffer(uint64_t size) = 0;

        // The bytes leave the chunk for good, and return to the pool with the buffer.
        virtual std::shared_ptr<Buffer> ObtainDetachedBuffer(uint64_t size) = 0;

        virtual ~Chunk() = default;
    };

    // More than the pool's limit is granted once nothing else is reserved. Whoever waits here
    // should hold no other chunk: those who do may wait for one another for ever.
    virtual std::shared_ptr<Chunk> Reserve(uint64_t size) = 0;
    virtual std::shared_ptr<Chunk> TryReserve(uint64_t size) = 0;  // null instead of waiting

    // From now on every reservation throws the error, also those that wait. Only the first counts.
    virtual void Terminate(const Common::Error& error) = 0;

    virtual ~MemoryPool() = default;
};

// The limit follows the machine: it is the given percentage, at least 5, of what the pool holds and
// half of the free memory, where no more than the maximum counts (at least 10 MiB); but never less
// than the minimum. Buffers of the block size are kept and used again. The numbers of an archive
// session stand in archive/sessions/client/simple_archive_session.cpp; what its writes wait for, in
// collect_batches.cpp there.
std::shared_ptr<MemoryPool> CreateMemoryPool(uint64_t block_size, uint32_t limit_percentage,
                                             uint64_t minimum, uint64_t maximum);

}  // namespace VizOdiziv::Concurrency
