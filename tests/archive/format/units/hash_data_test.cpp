/*
 * Checks that lists of block sizes and digests come back from their written form, that cut or
 * impossible input is refused, and that an offset in a stream leads to its block. WriteHashData
 * chooses among three forms by the pattern of the sizes, and the first byte tells ReadHashDataInfo
 * which one it has.
 */
#include "archive/format/units/hash_data.h"

#include <gtest/gtest.h>

#include "archive/format/units/output_streams.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

struct StringOutput final : SimpleOutputStream {
    size_t Write(const void* data, size_t size) override {
        bytes.append(static_cast<const char*>(data), size);
        return size;
    }
    std::string bytes;
};

struct StringInput final : SimpleInputStream {
    explicit StringInput(std::string data) : bytes(std::move(data)) {}
    size_t Read(void* buffer, size_t size) override {
        size = bytes.copy(static_cast<char*>(buffer), size);
        bytes.erase(0, size);
        return size;
    }
    uint64_t Skip(uint64_t) override { return 0; }
    // A short read is explained by this error, which is what lets a cut list fail.
    Common::Error GetError() override { return Common::Error(Messages::UnexpectedEndOfStream); }
    std::string bytes;
};

std::vector<HashBlock> MakeBlocks(const std::vector<uint32_t>& sizes) {
    std::vector<HashBlock> blocks;
    // The digests are those of "", "a", "ab" and so on, so that each position has its own. A sixth
    // block would read behind the literal.
    for (const uint32_t size : sizes) blocks.push_back({size, ArchiveMd5("abc", blocks.size())});
    return blocks;
}

TEST(HashData, IsWrittenAndReadInThreeForms) {
    // Five bytes for the kind and the count come first. Equal sizes are written once: 5 + 4 + 2 *
    // 16 = 41. A different last one adds its own: 5 + 8 + 3 * 16 = 61. Otherwise each block has
    // its size: 5 + 3 * 20 = 65.
    struct {
        std::vector<uint32_t> sizes;
        char kind;
        size_t size;
    } const cases[] = {
        {{7}, '\x80', 25},
        {{5, 5}, '\x80', 41},
        {{65536, 65536, 100}, '\xC0', 61},
        {{10, 20, 10}, '\x40', 65},
    };
    for (const auto& c : cases) {
        const auto blocks = MakeBlocks(c.sizes);
        StringOutput output;
        WriteHashData(output, blocks);
        EXPECT_EQ(output.bytes[0], c.kind);
        EXPECT_EQ(output.bytes.size(), c.size);

        StringInput input(output.bytes);
        const HashDataInfo hash = ReadHashDataInfo(input);
        ASSERT_EQ(hash.GetCount(), blocks.size());
        for (uint32_t i = 0; i < blocks.size(); ++i) {
            EXPECT_EQ(hash.GetSize(i), blocks[i].size);
            EXPECT_TRUE(hash.IsDigestCorrect(i, blocks[i].digest));
            EXPECT_EQ(hash.GetIndexFlag(i), i > 0);
        }
        EXPECT_EQ(ThrownError([&] { hash.GetSize(blocks.size()); }).GetCode(),
                  Messages::InvalidApiUsage.code);

        // Every cut must throw, the one to nothing included, as none may pass for a shorter list.
        for (size_t size = 0; size < output.bytes.size(); ++size) {
            StringInput cut(output.bytes.substr(0, size));
            EXPECT_TRUE(ThrownError([&] { ReadHashDataInfo(cut); })) << size;
        }
    }

    const auto read = [](const std::string& bytes) {
        StringInput input(bytes);
        return ThrownError([&] { ReadHashDataInfo(input); }).GetCode();
    };
    // A count of zero needs nothing behind it.
    EXPECT_EQ(read(std::string("\x80\0\0\0\0", 5)), 0u);
    EXPECT_EQ(read(std::string("\x41\1\0\0\0", 5)), Messages::LibraryInternalError.code);
    EXPECT_EQ(read("\x40\xFF\xFF\xFF\xFF"),
              Messages::DataReadError.code);  // a count to be refused, not allocated
}

TEST(HashData, FindsBlocksInSeveralRecords) {
    HashDataInfo hash(MakeBlocks({10, 20}));
    hash.Append(HashDataInfo(MakeBlocks({30, 40})));
    // The blocks start at 0, 10, 30 and 60. Offset 59 is the last one of the third, and 100 is
    // behind them all, which gives size 0 and the count as index.
    struct {
        uint64_t offset, start;
        uint32_t size, index;
    } const cases[] = {{0, 0, 10, 0},   {9, 0, 10, 0},   {10, 10, 20, 1},
                       {59, 30, 30, 2}, {99, 60, 40, 3}, {100, 100, 0, 4}};
    for (const auto& c : cases) {
        const HashBlockPlace place = FindHashBlock(hash, c.offset);
        EXPECT_EQ(std::tie(place.start, place.size, place.index),
                  std::tie(c.start, c.size, c.index));
    }
    // Appending joins the lists but keeps where each record begins.
    EXPECT_FALSE(hash.GetIndexFlag(2));  // the first of the second record
    EXPECT_TRUE(hash.GetIndexFlag(3));
    EXPECT_EQ(FindHashBlock(HashDataInfo(), 5).start, 0u);
}

}  // namespace
}  // namespace ArchiveApi
