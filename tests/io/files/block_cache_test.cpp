#include "io/files/block_cache.h"

#include <gtest/gtest.h>

#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

std::unique_ptr<Buffer> Bytes(const std::string& text) {
    return CreateBufferOverBlob({text.begin(), text.end()});
}

// "-" when the block isn't there, the code when the read is refused.
std::string Read(BlockCache& cache, uint32_t client, uint32_t block, uint64_t offset,
                 uint64_t size) {
    std::string bytes(100, '\0');
    bool found = false;
    const Common::Error error =
        ThrownError([&] { found = cache.ReadBlock(client, block, bytes.data(), offset, size); });
    if (error) return std::to_string(error.GetCode() - 0x15D0000);
    return found ? bytes.substr(0, size) : "-";
}

TEST(BlockCache, ReadsWithinTheBlocksOfTheClient) {
    EXPECT_EQ(ThrownError([] { CreateLruBlockCache(0, 1); }).GetCode(), 0x15D012Fu);
    const auto cache = CreateLruBlockCache(8, 2);
    const uint32_t client = cache->RegisterClient(), other = cache->RegisterClient();
    cache->SaveBlock(client, 0, Bytes("01234567"));
    cache->SaveBlock(client, 1, Bytes("last"));
    EXPECT_EQ(Read(*cache, client, 1, 2, 2), "st");
    const std::string refused = std::to_string(0x12E);
    EXPECT_EQ(Read(*cache, client, 1, 2, 3), refused);
    EXPECT_EQ(Read(*cache, client, 1, 5, 1), refused);
    EXPECT_EQ(Read(*cache, client, 1, 2, ~uint64_t{0}), refused);
    EXPECT_EQ(Read(*cache, client, 1, ~uint64_t{0}, 2), refused) << "the sum is a place within";
    EXPECT_EQ(Read(*cache, other, 0, 0, 1), "-");
    EXPECT_EQ(Read(*cache, other, 0, 0, 0), "");

    const Common::Error too_long =
        ThrownError([&] { cache->SaveBlock(client, 0, Bytes("012345678")); });
    EXPECT_EQ(too_long.GetCode(), 0x15D012Fu);
    cache->SaveBlock(other, 0, Bytes(""));
    EXPECT_EQ(Read(*cache, client, 0, 0, 8), "01234567") << "nothing was saved";

    cache->SaveBlock(other, 0, Bytes("x"));
    EXPECT_EQ(Read(*cache, client, 1, 0, 1), "-") << "used longest ago";
    cache->UnregisterClient(client);
    EXPECT_EQ(Read(*cache, client, 0, 0, 1), "-");
    EXPECT_EQ(Read(*cache, other, 0, 0, 1), "x");
}

TEST(BlockCache, NumbersItsClients) {
    const auto cache = CreateLruBlockCache(8, 2);
    for (uint32_t client = 0; client < 3; ++client) EXPECT_EQ(cache->RegisterClient(), client);
    cache->UnregisterClient(1);
    EXPECT_EQ(cache->RegisterClient(), 3u);
    cache->UnregisterClient(3);
    EXPECT_EQ(cache->RegisterClient(), 3u);
}

}  // namespace
}  // namespace VizOdiziv
