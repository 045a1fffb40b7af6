/*
 * Compresses generated data in memory and checks that the result is interchangeable with what the
 * stream classes write and read, for Deflate and LZ4. CompressByFile and DecompressByFile go
 * through the streams, so each direction of the buffer functions has an independent partner. A
 * second test feeds shortened, altered and very long streams to TryDecompressBuffer, which then
 * has to give nothing.
 */
#include "backup/compression/compressed_buffer.h"

#include <gtest/gtest.h>

#include <random>

#include "backup/compression/decompressing_file.h"
#include "core/file/checked_operations.h"
#include "io/streams/files_over_streams.h"
#include "io/streams/input_streams.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;
using enum CompressionMethod;

Bytes ToBytes(Buffer& buffer) {
    return {buffer.GetData(), buffer.GetData() + buffer.GetDataSize()};
}

Bytes MakeData(size_t size, unsigned kinds_of_bytes) {
    std::minstd_rand random(1);
    Bytes data(size);
    for (uint8_t& byte : data) byte = random() / 7 % kinds_of_bytes;
    return data;
}

Bytes CompressByFile(const Bytes& data, CompressionLevel level, CompressionMethod method) {
    const auto target = std::make_shared<OFileOverBlob>();
    const auto file = CreateCompressingStream(target, level, true, false, method);
    Common::CheckedWrite(*file, data.data(), data.size());
    Common::CheckedFlush(*file);
    return target->GetBlob();
}

Bytes DecompressByFile(const Bytes& stream, size_t size) {
    const auto file = CreateDecompressingIFile(
        CreateIFileOverInputStream(CreateInputStreamOverBuffer(CreateBufferOverBlob(stream))));
    // One byte more than expected is asked for, so a stream that gives too much yields a longer
    // result and the comparison fails.
    Bytes data(size + 1);
    data.resize(Common::CheckedReadSome(*file, data.data(), data.size()));
    return data;
}

TEST(CompressedBuffer, IsTheStreamThatFilesWriteAndRead) {
    for (const size_t size : {0, 1, 70'000, 1 << 20, (3 << 20) + 5})
        for (const unsigned kinds_of_bytes : {4, 256}) {
            const Bytes data = MakeData(size, kinds_of_bytes);
            const auto check = [&](CompressionLevel level, CompressionMethod method) {
                SCOPED_TRACE(testing::Message() << size << " bytes of " << kinds_of_bytes
                                                << " kinds, level " << level);
                const Bytes stream = ToBytes(*CompressBuffer(data, level, method));
                // Four kinds of bytes carry two bits each, so above level 1 70,000 of them must
                // fit in less than 42,030 bytes. Otherwise the stream may grow by one percent, and
                // the 30 bytes leave room for the framing of empty data.
                EXPECT_LT(stream.size(),
                          size * (kinds_of_bytes == 4 && level > 1 ? 0.6 : 1.01) + 30);
                EXPECT_TRUE(DecompressByFile(stream, size) == data);
                for (const Bytes& whole : {stream, CompressByFile(data, level, method)}) {
                    const auto read = TryDecompressBuffer(whole);
                    ASSERT_TRUE(read);
                    EXPECT_TRUE(ToBytes(*read) == data);
                }
            };
            for (const CompressionLevel level : {0, 1, 2, 4, 10}) check(level, Deflate);
            check(2, Lz4);
        }
}

TEST(CompressedBuffer, LeavesToFilesWhatIsCutDamagedOrLong) {
    const Bytes data = MakeData(3000, 50);
    for (const CompressionMethod method : {Deflate, Lz4}) {
        const Bytes stream = ToBytes(*CompressBuffer(data, 2, method));
        // Stops one byte short of the whole, so each size is a real cut, the empty stream
        // included.
        for (size_t size = 0; size < stream.size(); ++size)
            EXPECT_FALSE(TryDecompressBuffer(std::span(stream).first(size))) << size;
        for (const size_t place : {stream.size() / 2, stream.size() - 1}) {
            Bytes damaged = stream;
            damaged[place] ^= 1;
            EXPECT_FALSE(TryDecompressBuffer(damaged)) << place;
        }
    }

    const Bytes zeros(50 << 20);
    for (const CompressionMethod method : {Deflate, Lz4}) {
        const Bytes stream = ToBytes(*CompressBuffer(zeros, 2, method));
        // This stream is sound, as the file reader shows next, yet 50 MiB is refused. Getting
        // nothing therefore doesn't prove damage, and a caller has to fall back on the file.
        EXPECT_FALSE(TryDecompressBuffer(stream));
        EXPECT_TRUE(DecompressByFile(stream, zeros.size()) == zeros);
    }
}

}  // namespace
}  // namespace VizOdiziv
