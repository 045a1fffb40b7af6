/*
 * Fills a HashBlockIndex with marks whose values follow from their block number, so that a lookup
 * shows which mark was found, which number it got, and that a later equal digest has not replaced
 * it.
 */
#include "archive/format/writing/deduplication_index.h"

#include <gtest/gtest.h>

namespace ArchiveApi {
namespace {

Md5Digest GetDigest(uint32_t block) { return ArchiveMd5(&block, sizeof block); }

class FakeMark final : public Mark {
public:
    explicit FakeMark(uint32_t block) : block_(block) {}

    bool Resolve() override { return block_ % 3 != 0; }  // every third stays under way
    // Goes beyond 32 bits, so an offset that was cut on the way would show.
    uint64_t GetUnitOffset() override { return uint64_t{block_} << 32; }
    uint32_t GetUnitSize() override { return block_ + 2; }
    uint32_t GetOffsetInUnit() override { return block_ + 1; }

private:
    const uint32_t block_;
};

TEST(HashBlockIndex, FindsTheFirstPlaceOfMany) {
    constexpr uint32_t kBlocks = 20'000;
    HashBlockIndex index;
    for (uint32_t block = 0; block != kBlocks; ++block)
        index.Add(GetDigest(block), std::make_shared<FakeMark>(block), block % 10 != 0);
    for (uint32_t block = 0; block != kBlocks; ++block)
        index.Add(GetDigest(block), std::make_shared<FakeMark>(kBlocks), true);

    for (uint32_t block = 0; block != kBlocks; ++block) {
        const auto entry = index.Find(GetDigest(block));
        ASSERT_TRUE(entry);
        // Numbers start at 1, and a block added with false uses up one more before its own: block
        // 0 has 2, block 9 has 11 and block 10 has 13.
        EXPECT_EQ(entry->number, block + 1 + block / 10 + 1);
        const auto& mark = entry->mark;
        EXPECT_EQ(mark->GetUnitOffset(), uint64_t{block} << 32);
        EXPECT_EQ(mark->GetOffsetInUnit(), block + 1);
        EXPECT_EQ(mark->GetUnitSize(), block + 2);
    }
    EXPECT_FALSE(index.Find(GetDigest(kBlocks)));
}

}  // namespace
}  // namespace ArchiveApi
