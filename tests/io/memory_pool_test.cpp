/*
 * Checks a pool that grants memory up to a limit. A reservation gives a chunk, and the chunk gives
 * buffers out of its bytes. A bound buffer keeps its chunk reserved, while a detached one takes
 * its bytes along and returns them to the pool by itself. When bytes are short, Reserve waits and
 * TryReserve gives nothing, so the tests run waiting calls through BlockedCall and release memory
 * meanwhile.
 */
#include "io/memory_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <mutex>
#include <random>
#include <thread>

#include "support/blocked_call.h"
#include "support/thrown_error.h"

namespace VizOdiziv::Concurrency {
namespace {

constexpr uint64_t kMiB = 1 << 20;
constexpr uint64_t kBlock = 64 << 10;

// The smallest maximum there is, which every machine can give.
constexpr uint64_t kLimit = 10 * kMiB;

std::shared_ptr<MemoryPool> CreateSmallPool() { return CreateMemoryPool(kBlock, 100, 0, kLimit); }

// Whether so much can be reserved and no more. A second reservation never exceeds the limit.
void ExpectLimit(MemoryPool& pool, uint64_t limit) {
    // This byte must stay reserved during the next two lines, since a request to an unused pool
    // may exceed the limit. With it, limit bytes would make one too many and limit - 1 fit
    // exactly.
    const auto first = pool.TryReserve(1);
    ASSERT_TRUE(first);
    EXPECT_FALSE(pool.TryReserve(limit));
    EXPECT_TRUE(pool.TryReserve(limit - 1));
}

TEST(MemoryPool, KeepsItsSettingsWithinBounds) {
    // The limit is the percentage of the maximum, raised to the minimum but never above the
    // maximum: 50% of 20 MiB is 10 MiB, and a minimum of 15 MiB lifts it to 15. It doesn't fall
    // below 1 MiB, even at 0%. A maximum of 1 byte is itself raised to 10 MiB.
    const struct {
        uint32_t percentage;
        uint64_t minimum, maximum, limit;
    } cases[] = {
        {50, 0, 20 * kMiB, 10 * kMiB}, {50, 15 * kMiB, 20 * kMiB, 15 * kMiB},
        {0, 0, 20 * kMiB, kMiB},       {200, 0, 20 * kMiB, 20 * kMiB},
        {100, 0, 1, 10 * kMiB},        {5, 30 * kMiB, 20 * kMiB, 20 * kMiB},
    };
    for (const auto& c : cases)
        ExpectLimit(*CreateMemoryPool(kBlock, c.percentage, c.minimum, c.maximum), c.limit);
}

TEST(MemoryPool, GrantsMoreThanTheLimitOnlyAlone) {
    const auto pool = CreateSmallPool();
    auto small = pool->Reserve(1);
    EXPECT_FALSE(pool->TryReserve(3 * kLimit));
    EXPECT_FALSE(pool->TryReserve(kLimit));  // what was refused didn't raise the limit
    small.reset();
    // Nothing else is reserved now, so three times the limit is granted. While it is held, not
    // even one byte more is.
    const auto large = pool->TryReserve(3 * kLimit);
    ASSERT_TRUE(large);
    EXPECT_FALSE(pool->TryReserve(1));
}

TEST(MemoryPool, WaitsUntilBytesReturn) {
    const auto pool = CreateSmallPool();
    auto chunk = pool->Reserve(kLimit);
    auto bound = chunk->ObtainBuffer(kBlock);
    auto detached = chunk->ObtainDetachedBuffer(kBlock);

    // The detached buffer still holds one block, so this request needs all the rest of the chunk,
    // including what the bound buffer keeps back.
    auto rest = BlockedCall([&] { return pool->Reserve(kLimit - kBlock); });
    chunk.reset();
    EXPECT_TRUE(IsBlocked(rest));  // the buffer keeps its chunk
    bound.reset();
    const auto reserved = rest.get();

    auto last = BlockedCall([&] { return pool->Reserve(kBlock); });
    EXPECT_TRUE(IsBlocked(last));
    detached.reset();
    EXPECT_TRUE(last.get());
}

TEST(MemoryPool, FailsAllReservationsOnceTerminated) {
    const auto pool = CreateSmallPool();
    const auto chunk = pool->Reserve(kLimit);
    auto waiting =
        BlockedCall([&] { return ThrownError([&] { pool->Reserve(kBlock); }).GetCode(); });
    // The first error wakes the waiting call and stays; the second one changes nothing. Later
    // reservations fail as well, even of 0 bytes, but a chunk granted before still gives buffers.
    pool->Terminate(Common::Error(Common::ErrorCode(1)));
    pool->Terminate(Common::Error(Common::ErrorCode(2)));
    EXPECT_EQ(waiting.get(), 1u);
    EXPECT_EQ(ThrownError([&] { pool->TryReserve(0); }).GetCode(), 1u);
    EXPECT_TRUE(chunk->ObtainBuffer(kBlock));
}

TEST(MemoryPool, MakesBuffersOfWhatIsLeftInTheChunk) {
    // The test keeps no pointer to the pool, so the chunk has to work without one.
    auto chunk = CreateSmallPool()->Reserve(3 * kBlock);
    auto bound = chunk->ObtainBuffer(kBlock);
    auto detached = chunk->ObtainDetachedBuffer(kBlock);
    // Two of the three blocks are taken, which leaves exactly one. One byte more is refused for
    // either kind of buffer.
    EXPECT_EQ(ThrownError([&] { chunk->ObtainBuffer(kBlock + 1); }).GetCode(), 0xFFF2u);
    EXPECT_EQ(ThrownError([&] { chunk->ObtainDetachedBuffer(kBlock + 1); }).GetCode(), 0xFFF2u);

    // Blocks are used again, the warm ones first.
    const auto* const data = bound->GetData();
    detached.reset();
    // The bound buffer must be released last, so that its block is the warmest and is handed out
    // next.
    bound.reset();
    bound = chunk->ObtainBuffer(kBlock);
    EXPECT_EQ(bound->GetData(), data);

    // Only the bound buffer came back to the chunk.
    EXPECT_FALSE(ThrownError([&] { chunk->ObtainBuffer(kBlock); }));
    EXPECT_TRUE(ThrownError([&] { chunk->ObtainBuffer(kBlock + 1); }));

    chunk.reset();
    // Writing every byte shows that the buffer's memory outlives the caller's pointer to the
    // chunk.
    std::fill_n(bound->GetData(), bound->GetDataSize(), 1);
}

TEST(MemoryPool, HoldsItsLimitWithManyThreads) {
    const auto pool = CreateSmallPool();
    std::atomic<uint64_t> reserved = 0;
    std::atomic<uint64_t> most_reserved = 0;
    std::mutex mutex;
    std::shared_ptr<Buffer> passed_on;  // from thread to thread

    const auto work = [&](int seed) {
        std::minstd_rand random(seed);
        for (int i = 0; i < 200; ++i) {
            // At least two blocks, so that a bound buffer of up to size - kBlock bytes and a
            // detached block both fit. Eight threads with up to about 2.6 MiB each can ask for
            // more than the 10 MiB there are and have to wait.
            const uint64_t size = 2 * kBlock + random() % (kLimit / 4);
            const auto chunk = pool->Reserve(size);
            const uint64_t sum = reserved += size;
            // Raises the maximum without a lock. A failed exchange loads the current value into
            // most, and the loop ends once that is no smaller than sum.
            for (uint64_t most = most_reserved;
                 most < sum && !most_reserved.compare_exchange_weak(most, sum);) {
            }

            const auto bound = chunk->ObtainBuffer(1 + random() % (size - kBlock));
            bound->GetData()[0] = seed;
            auto detached = chunk->ObtainDetachedBuffer(kBlock);
            std::lock_guard lock(mutex);
            passed_on.swap(detached);
            // After the swap, detached is the block of an earlier round. It goes back together
            // with this chunk, while this round's own block lives on in passed_on, so size bytes
            // return in sum. The very first swap yields null and one block less. Subtracting
            // before the destructors run keeps the count from exceeding what the pool has granted.
            reserved -= detached ? size : size - kBlock;
        }
    };
    std::vector<std::jthread> threads;
    for (int seed = 1; seed <= 8; ++seed) threads.emplace_back(work, seed);
    // Destroying the jthreads joins them, so the last buffer can be released without the lock.
    threads.clear();
    passed_on.reset();

    EXPECT_LE(most_reserved, kLimit);
    // The full limit is available again, so no bytes were lost on the way.
    ExpectLimit(*pool, kLimit);
}

}  // namespace
}  // namespace VizOdiziv::Concurrency
