/*
 * Checks the small building blocks of metadata: blocks with their length in front, and sorted
 * arrays that are searched without loading them. Bytes are laid out by hand in a MetadataUnit, or
 * written through an output manager into a memory file, and compared with what comes back. Input
 * that is too short, or an index out of range, has to end in a thrown error with the expected
 * code.
 */
#include "archive/format/units/metadata_primitives.h"

#include <gtest/gtest.h>

#include "archive/format/units/output_stream_manager.h"
#include "core/file/memory_file.h"
#include "support/packed_units.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

// The stored length decides how much is consumed, not the size of the target. Length 4 leaves the
// upper half of the uint64_t zero, and length 12 fills its 8 bytes and passes over the four '?'.
TEST(SizedBlock, IsReadIntoALongerOrShorterRecord) {
    struct {
        std::string block;
        uint64_t expected;
    } const cases[] = {
        {std::string("\0\0\0\0", 4), 0},
        {std::string("\4\0\0\0\1\2\3\4", 8), 0x04030201},
        {std::string("\x0C\0\0\0\1\0\0\0\0\0\0\2????", 16), 0x0200000000000001},
    };
    for (const auto& c : cases) {
        // The '!' behind the block shows that reading and skipping both stop exactly at its end.
        MetadataUnit unit(c.block + '!');
        for (const bool skips : {false, true}) {
            InputStream stream = unit.GetStream();
            if (skips)
                SkipSizedBlock(stream);
            else
                EXPECT_EQ(ReadSizedStruct<uint64_t>(stream), c.expected);
            EXPECT_EQ(ReadExact<char>(stream), '!');
        }
        // A block cut anywhere must fail, even when only surplus '?' bytes are lacking.
        for (uint32_t size = 0; size < c.block.size(); ++size) {
            InputStream cut(unit.manager, {0, 0}, size);
            EXPECT_EQ(ThrownError([&] { ReadSizedStruct<uint64_t>(cut); }).GetCode(),
                      Messages::ArchiveReadError.code);
        }
    }
}

TEST(SizedBlock, IsWrittenWithinOthers) {
    Common::MemoryFile file;
    OutputStreamManager output(file, 0, 1, 0x205, 128);
    const auto stream = output.CreateRandomStream(BLOCK_TYPE_METADATA, false);
    {
        // The writers are destroyed in reverse order, so the inner length (3) is settled before
        // the outer one: 2 + 4 + 3 = 9.
        const SizedBlockWriter outer(*stream);
        stream->Write("ab", 2);
        const SizedBlockWriter inner(*stream);
        stream->Write("cde", 3);
    }
    { const SizedBlockWriter empty(*stream); }
    stream->Flush();
    EXPECT_FALSE(output.Flush(false));

    InputStreamManager input(file, true, 0);
    const std::string expected("\x09\0\0\0ab\3\0\0\0cde\0\0\0\0", 17);
    // Offset 4 passes over the word in front of the metadata; the result is shortened to the count
    // really read.
    std::string data(100, '\0');
    data.resize(input.ReadAt({0, 4}, data.data(), data.size()));
    EXPECT_EQ(data, expected);
}

TEST(StoredArray, IsSearchedWhereItLies) {
    const std::vector<IdPair> pairs{{1, 10}, {2, 20}, {2, 21}, {5, 50}};
    const std::string bytes(reinterpret_cast<const char*>(pairs.data()), 64);
    MetadataUnit unit("????" + bytes + "incomplete");
    // 74 bytes hold four pairs of 16 and a rest of 10, which must not count as an element.
    const StoredArray<IdPair> stored({&unit.manager, {0, 4}, 74});
    ASSERT_EQ(stored.GetCount(), 4u);
    EXPECT_EQ(stored.Load(), pairs);
    EXPECT_EQ(stored.Read(3), pairs[3]);
    struct {
        uint64_t key;
        uint32_t first, last;
    } const cases[] = {{0, 0, 0}, {1, 0, 1}, {2, 1, 3}, {3, 3, 3}, {5, 3, 4}, {6, 4, 4}};
    for (const auto& c : cases) {
        EXPECT_EQ(stored.LowerBound(c.key), c.first);
        const auto range = stored.EqualRange(c.key);
        // The range yields indexes, so even an empty one tells where the key would be inserted:
        // key 3 gives 3.
        EXPECT_EQ(*range.begin(), c.first);
        EXPECT_EQ(range.size(), c.last - c.first);
    }
    EXPECT_TRUE(StoredArray<IdPair>().EqualRange(1).empty());
    EXPECT_EQ(StoredArray<IdPair>().LowerBound(1), 0u);
    EXPECT_TRUE(StoredArray<IdPair>().Load().empty());
    // Index 4 is just past the end although bytes follow there; ~0u would overflow a 32-bit byte
    // offset.
    for (const uint32_t index : {4u, ~0u})
        EXPECT_EQ(ThrownError([&] { stored.Read(index); }).GetCode(),
                  Messages::MetadataReadError.code);
    const StoredArray<IdPair> too_long({&unit.manager, {0, 4}, 200});
    EXPECT_EQ(ThrownError([&] { too_long.Load(); }).GetCode(), Messages::MetadataReadError.code);
}

}  // namespace
}  // namespace ArchiveApi
