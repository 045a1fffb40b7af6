/*
 * Checks the byte layout of a unit and the compressor that fills it. One test lets FinishUnit wrap
 * a payload and ParseUnitHeader read the header back, then damages and shortens the bytes. The
 * other unpacks with zlib what UnitCompressor::Pack leaves behind the header room.
 */
#include "archive/format/units/unit.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include "archive/format/messages.h"
#include "archive/format/units/compress.h"
#include "support/thrown_error.h"

namespace ArchiveApi {
namespace {

// The packed bytes lie behind kHeaderRoom bytes, which FinishUnit needs for the header. What
// surrounds them is 0xEE and not zero, so padding that was not cleared would show.
std::vector<uint8_t> MakeBuffer(const std::string& packed) {
    std::vector<uint8_t> buffer(kHeaderRoom, 0xEE);
    buffer.insert(buffer.end(), packed.begin(), packed.end());
    buffer.resize(buffer.size() + 300, 0xEE);  // what an earlier unit has left
    return buffer;
}

TEST(Unit, IsWrittenAndReadByteForByte) {
    auto buffer = MakeBuffer("abc");
    const auto data_unit =
        FinishUnit(buffer, 3, BLOCK_TYPE_SINGLE, COMPRESSION_STORED, 16, kExtendedHeaderVersion);
    // Header word, payload, zeros and end word make 16 bytes. The second byte is the size without
    // the header, 16 - 4 = 12; the extended unit below has 128 - 20 = 108.
    EXPECT_EQ(std::string(data_unit.begin(), data_unit.end()),
              std::string("\x90\x0C\0\0abc\0\0\0\0\0\x70\x0C\0\0", 16));
    const auto header = ParseUnitHeader(data_unit);
    ASSERT_TRUE(header);
    EXPECT_EQ(header->GetUnitSize(), 16u);

    buffer = MakeBuffer("abc");
    const auto metadata =
        FinishUnit(buffer, 3, BLOCK_TYPE_METADATA, COMPRESSION_ZLIB, 128, kExtendedHeaderVersion);
    std::vector<uint8_t> bytes(metadata.begin(), metadata.end());
    ASSERT_EQ(bytes.size(), 128u);
    const auto extended = ParseUnitHeader(bytes);
    ASSERT_TRUE(extended);
    EXPECT_EQ(extended->GetUnitSize(), 128u);
    EXPECT_EQ(extended->size, 20u);
    EXPECT_EQ(GetBlockType(extended->word), BLOCK_TYPE_METADATA);
    EXPECT_EQ(GetCompressionTypeOfWord(extended->word), COMPRESSION_ZLIB);
    const uint8_t end_word[] = {0x78, 108, 0, 0};
    EXPECT_TRUE(std::equal(end_word, end_word + 4, bytes.end() - 4));

    for (int i = 0; i < 20; ++i) {  // whatever is damaged, it is no such unit any more
        ++bytes[i];
        const auto damaged = ParseUnitHeader(bytes);
        EXPECT_TRUE(!damaged || !damaged->IsExtended()) << i;
        --bytes[i];
    }
    EXPECT_TRUE(ParseUnitHeader(std::span(bytes).first(20)));  // all that a crash has left
    EXPECT_FALSE(ParseUnitHeader(std::span(bytes).first(19)));
    // The size has three bytes of the word, so 0x1000000 is the first that does not fit.
    EXPECT_EQ(ThrownError([] { PackSizeAndType(0x90, 0, 0x1000000); }).GetCode(),
              Messages::BlockTooBig.code);
}

TEST(UnitCompressor, MakesZlibStreamsAndDoesNotTryInVain) {
    std::vector<uint8_t> text(300'000, 'a'), random(300'000);
    uint32_t state = 1;
    for (uint8_t& byte : random) byte = (state = state * 1664525 + 1013904223) >> 24;
    UnitCompressor compressor;
    for (const auto& data : {text, random, std::vector<uint8_t>{}}) {
        for (uint32_t level = 1; level <= kMostCompressionLevel; ++level) {
            std::vector<uint8_t> buffer;
            const size_t size = compressor.Pack(level, data, buffer);
            // The extra byte keeps the buffer from being empty for empty data and leaves room for
            // a stream that unpacks to too much.
            std::vector<uint8_t> unpacked(data.size() + 1);
            uLongf unpacked_size = unpacked.size();
            ASSERT_EQ(uncompress(unpacked.data(), &unpacked_size, &buffer[kHeaderRoom], size),
                      Z_OK);
            unpacked.resize(unpacked_size);
            EXPECT_EQ(unpacked, data) << level;
            // The repeated letter must shrink to less than 3000 bytes except at level 2, which
            // may, as with random data, take up to 99 bytes more than it was given.
            EXPECT_LT(size, data == text && level != 2 ? 3000 : data.size() + 100);
        }
    }
    std::vector<uint8_t> buffer;
    for (uint32_t level : {0, 12})
        EXPECT_EQ(ThrownError([&] { compressor.Pack(level, text, buffer); }).GetCode(),
                  Messages::LibraryInternalError.code);
}

}  // namespace
}  // namespace ArchiveApi
