/*
 * Sends data through compressing streams and back through decompressing files, with stored, fast
 * and stronger Deflate and with LZ4. Most tests build on Compress, which writes in pieces and ends
 * the stream with a flush, and Decompress, which reads until nothing comes or an error shows and
 * returns both. Command line tools check the formats from outside in both directions. The later
 * tests damage streams or let the target fail or throw, and check what is still delivered, which
 * code is reported and that a broken stream is never finished as if it were whole.
 */
#include <gtest/gtest.h>
#include <zlib.h>

#include <cstring>
#include <fstream>
#include <random>

#include "backup/compression/compressing_stream.h"
#include "backup/compression/decompressing_file.h"
#include "backup/error_codes.h"
#include "core/file/memory_file.h"
#include "core/process/command.h"
#include "io/streams/files_over_streams.h"
#include "support/file_driver.h"
#include "support/temporary_folder.h"

namespace VizOdiziv {
namespace {

using Common::Error;

// A level alone selects Deflate with a checksum. Tests that loop over copies of the kinds can
// switch the checksum off without touching the shared constants.
struct Kind {
    CompressionLevel level;
    CompressionMethod method = CompressionMethod::Deflate;
    bool has_checksum = true;
};
constexpr Kind kStored{0}, kFast{3}, kZlib{7}, kLz4{1, CompressionMethod::Lz4};
constexpr Kind kKinds[] = {kStored, kFast, kZlib, kLz4};

std::shared_ptr<Common::o_file> Create(std::shared_ptr<Common::o_file> target, Kind kind,
                                       bool may_be_reused = false) {
    return CreateCompressingStream(target, kind.level, kind.has_checksum, may_be_reused,
                                   kind.method);
}

std::string ToText(OFileOverBlob& file) { return {file.GetBlob().begin(), file.GetBlob().end()}; }

// By default the piece size is the largest size_t, so the data goes in with one call. It must be
// at least 1, or the loop would never advance. Empty data causes no write at all, and the flush
// alone makes the stream.
std::string Compress(const std::string& data, Kind kind, size_t piece_size = ~size_t{0}) {
    const auto target = std::make_shared<OFileOverBlob>();
    const auto stream = Create(target, kind);
    // Advancing by the clipped size lets i end exactly at the size of the data and keeps the sum
    // from overflowing with the default piece size.
    for (size_t i = 0; i < data.size(); i += std::min(piece_size, data.size() - i))
        Write(*stream, data.data() + i, std::min(piece_size, data.size() - i));
    stream->Flush();
    EXPECT_TRUE(stream->IsOk());
    return ToText(*target);
}

struct Result {
    std::string data;
    Error error;
};

Result Decompress(const std::string& stream, size_t piece_size = 100'000,
                  DeflateFormat format = DeflateFormat::Raw, bool verifies_checksum = true) {
    const auto source = std::make_shared<Common::buf_ifile>(stream.data(), stream.size());
    const auto file = CreateDecompressingIFile(source, format, verifies_checksum);
    Result result;
    std::string piece(piece_size, '\0');
    size_t count;
    do {
        file->Read(piece.data(), piece.size(), count);
        // Appended before the error is looked at, so bytes that arrive together with an error are
        // kept. The tests of damaged streams depend on that.
        result.data.append(piece, 0, count);
    } while (count != 0 && file->IsOk());
    result.error = file->TakeError();
    return result;
}

// Runs of one byte, repetitions near and far, and bytes that don't compress.
std::string MakeData(size_t size) {
    // The size is also the seed, so the same size gives the same data in each run.
    std::minstd_rand random(size);
    std::string data;
    while (data.size() < size) {
        // Distances go beyond the 32 KiB window of Deflate and the 64 KiB that LZ4 can look back,
        // so some repetitions are out of reach for either.
        const size_t length = random() % 400 + 1, distance = random() % 70'000 + 1;
        const int kind = random() % 3;
        for (size_t i = 0; i < length; ++i) {
            char next = static_cast<char>(random());
            if (kind == 1) next = static_cast<char>(length);
            // The size grows with each byte, so a copy may overlap itself: with distance 3 and
            // length 10 the last three bytes repeat. While there isn't enough data to look back
            // on, the random byte stays.
            if (kind == 2 && distance <= data.size()) next = data[data.size() - distance];
            data += next;
        }
    }
    // The last run may overshoot by up to 399 bytes.
    data.resize(size);
    return data;
}

std::string RunTool(const std::string& command, const std::string& input) {
    const TemporaryFolder folder;
    const std::string file = folder.Path() / "input";
    // The temporary stream is destroyed at the end of this statement, which closes the file before
    // the command reads it.
    std::ofstream(file, std::ios::binary) << input;
    std::string output;
    EXPECT_EQ(Common::RunCommandCaptureOutput(output, command + " < " + file), 0) << command;
    return output;
}

TEST(CompressedStreams, ReadBackWholeInAnyPieces) {
    std::string random(70'000, '\0');
    std::generate(random.begin(), random.end(), std::minstd_rand(1));
    for (const std::string& data :
         {std::string(), std::string("a"), std::string("abcabcab"), std::string(1000, 'x'), random,
          MakeData(65536), MakeData(0x100000), MakeData(1'200'000)}) {
        for (Kind kind : kKinds) {
            const std::string stream = Compress(data, kind);
            // Data that doesn't compress may grow by a thousandth and 32 bytes, so 70,000 random
            // bytes may take at most 70,102.
            EXPECT_LE(stream.size(), data.size() + data.size() / 1000 + 32);
            // The first size leads to about a thousand reads for long data, 1201 bytes each for
            // 1,200,000, and to single bytes for short data. The second takes everything in one
            // read.
            for (const size_t piece_size : {1 + data.size() / 1000, size_t{3'000'000}}) {
                const Result read = Decompress(stream, piece_size);
                EXPECT_TRUE(read.data == data && !read.error) << data.size() << " " << kind.level;
                // Changes only this copy of the kind, and the stream read above was made before
                // the loop, so it keeps its checksum. The reader is still told to verify here, and
                // a missing checksum must not count as an error.
                kind.has_checksum = false;
                const Result unchecked = Decompress(Compress(data, kind, piece_size));
                EXPECT_TRUE(unchecked.data == data && !unchecked.error);
            }
        }
    }
}

TEST(CompressedStreams, SkipWhatIsReadWithoutABuffer) {
    const std::string data = MakeData(300'000);
    for (const Kind kind : {kZlib, kLz4}) {
        const std::string stream = Compress(data, kind);
        const auto file = CreateDecompressingIFile(
            std::make_shared<Common::buf_ifile>(stream.data(), stream.size()));
        std::string rest(100'000, '\0');
        size_t count;
        // Without a buffer the bytes are counted but stored nowhere. The next read must go on at
        // 200,000 as if they had been delivered.
        file->Read(nullptr, 200'000, count);
        EXPECT_EQ(count, 200'000u);
        file->Read(rest.data(), rest.size(), count);
        EXPECT_TRUE(rest == data.substr(200'000, rest.size())) << kind.level;
    }
}

TEST(CompressedStreams, AreThoseOfOtherTools) {
    for (const std::string& data : {std::string(), MakeData(1'200'000)}) {
        for (const Kind kind : {kStored, kFast, kZlib}) {
            // With the size in place of the flag, the end is that of a gzip file.
            std::string stream = Compress(data, kind);
            const uint32_t size = data.size();
            const std::string checksum = stream.substr(stream.size() - 4);
            // Drops the last eight bytes, the four of the flag and the four of the checksum that
            // was saved above.
            stream.resize(stream.size() - 8);
            // The length is given because the gzip header contains zeros, at which a plain literal
            // would end.
            stream = std::string("\x1F\x8B\x08\0\0\0\0\0\0\xFF", 10) + stream + checksum;
            stream.append(reinterpret_cast<const char*>(&size), 4);
            // The tool fails on a wrong checksum or size, and RunTool expects exit code 0, so this
            // also proves that the checksum is the one gzip uses.
            EXPECT_TRUE(RunTool("gunzip", stream) == data);
        }
        EXPECT_TRUE(RunTool("lz4 -d", Compress(data, kLz4)) == data);

        EXPECT_TRUE(Decompress(RunTool("gzip", data), 1000, DeflateFormat::Gzip, false).data ==
                    data);
        // The options produce linked blocks, block checksums, large blocks and frames without a
        // checksum, so the reader has to follow what the frame header says.
        for (const char* command : {"lz4", "lz4 -B4 -BD -BX", "lz4 -9 -B7 --no-frame-crc"}) {
            const std::string frame = RunTool(command, data);
            // Two LZ4 frames in a row must read as one text. Joined Deflate streams are different:
            // there reading ends after the first.
            const Result read = Decompress(frame + frame, 1000);
            EXPECT_TRUE(read.data == data + data && !read.error) << command;
        }
    }
}

// What a damaged stream gives comes before the damage, and the damage is always reported.
TEST(CompressedStreams, GiveWhatIsLeftOfThem) {
    const std::string data = MakeData(150'000);
    for (const Kind kind : kKinds) {
        const std::string stream = Compress(data, kind);
        size_t most = 0;
        // The steps start small, at 0, 1, 3, 7 and 15, where the headers are, and then become
        // large and irregular, which keeps the number of runs low.
        for (size_t cut = 0; cut < stream.size(); cut += 1 + cut % 2999) {
            const Result read = Decompress(stream.substr(0, cut));
            EXPECT_EQ(read.error.GetCode(), kCannotDecompress) << cut;
            EXPECT_EQ(data.compare(0, read.data.size(), read.data), 0) << cut;
            // A longer remainder must not give less than a shorter one did.
            EXPECT_GE(read.data.size(), most) << cut;
            most = read.data.size();
        }
        // Without its last byte a stream has lost a part of its ending but no data.
        EXPECT_EQ(Decompress(stream.substr(0, stream.size() - 1)).data, data);

        for (size_t place = 0; place < stream.size(); place += 1 + place % 2999) {
            std::string flipped = stream;
            flipped[place] ^= 1 << place % 8;
            const Result read = Decompress(flipped, 1000);
            // A flipped bit may hit something without effect, so unchanged data is allowed. Wrong
            // data without an error is not.
            EXPECT_TRUE(read.error || read.data == data) << place;
        }

        // A disk may give zeros for a sector that it has lost.
        for (size_t place = 0; place < stream.size(); place += 512) {
            std::string hole = stream;
            std::fill_n(hole.begin() + place, std::min<size_t>(512, stream.size() - place), '\0');
            EXPECT_TRUE(Decompress(hole).error) << place;
        }
    }

    // Of LZ4, that is all blocks before the damaged one.
    std::string stream = Compress(data, kLz4);
    uint32_t block_size;
    // The frame header takes 7 bytes, then come the 4 bytes of the first block's size and the
    // block itself. The block must be a compressed one, since a stored block is marked in the
    // highest bit of this number, which would spoil the offset below.
    std::memcpy(&block_size, stream.data() + 7, sizeof block_size);
    stream[7 + 4 + block_size + 3] ^= 0x40;  // the size of the second
    EXPECT_EQ(Decompress(stream).data, data.substr(0, 65536));
}

TEST(CompressedStreams, TellOfAWrongChecksumWithTheLastByte) {
    const std::string data = MakeData(0x20000);
    for (const Kind kind : kKinds) {
        std::string stream = Compress(data, kind);
        stream.back() ^= 1;
        const auto file = CreateDecompressingIFile(
            std::make_shared<Common::buf_ifile>(stream.data(), stream.size()));
        // Leaves out the last byte, so that everything before it must arrive without an error,
        // although the checksum is already wrong.
        std::string read(data.size() - 1, '\0');
        Read(*file, read.data(), read.size());
        EXPECT_TRUE(file->IsOk());
        Read(*file, read.data(), 1);
        EXPECT_EQ(read[0], data.back());
        EXPECT_EQ(file->TakeError().GetCode(),
                  kind.method == CompressionMethod::Lz4 ? kCannotDecompress : kInvalidStreamData);
    }
}

TEST(CompressingStream, TakesMoreAfterFlushOnlyIfItMayBeReused) {
    for (const Kind kind : kKinds) {
        const auto target = std::make_shared<OFileOverBlob>();
        auto stream = Create(target, kind);
        stream->Flush();
        EXPECT_EQ(Decompress(ToText(*target)).error.GetCode(), 0u);
        size_t count;
        // The flush has ended the stream, so this write and the flush after it are each refused
        // with their own error.
        stream->Write("a", 1, count);
        EXPECT_EQ(stream->TakeError().GetCode(), kStreamIsFinished);
        stream->Flush();
        EXPECT_EQ(stream->TakeError().GetCode(), kStreamIsFinished);

        target->GetBlob().clear();
        stream = Create(target, kind, true);
        Write(*stream, "first", 5);
        stream->Flush();
        // Nothing was written since the flush before, so this one must not add an empty stream.
        // The comparison below would show it.
        stream->Flush();
        EXPECT_EQ(ToText(*target), Compress("first", kind));
        Write(*stream, "second", 6);
        // Destroying the stream completes what was written after the last flush.
        stream.reset();
        EXPECT_EQ(ToText(*target), Compress("first", kind) + Compress("second", kind));
        if (kind.method == CompressionMethod::Lz4) continue;
        const Result first = Decompress(ToText(*target));
        EXPECT_TRUE(first.data == "first" && !first.error);
    }
}

// A stream with a hole must not look whole.
TEST(CompressingStream, IsNeverCompletedAfterAFailure) {
    const std::string data = MakeData(3'000'000);
    for (const Kind kind : kKinds) {
        const auto target = std::make_shared<FailingFile>(MakePlainFile(""));
        auto stream = Create(target, kind);
        size_t count;
        while (stream->IsOk()) stream->Write(data.data(), data.size(), count);
        EXPECT_EQ(stream->TakeError().GetCode(), Messages::Canceled.code);
        const uint64_t size = target->GetSize();
        // Neither this flush nor the destruction below may write the missing end, so the target
        // must keep the size it had at the failure.
        stream->Flush();
        EXPECT_EQ(stream->TakeError().GetCode(), kStreamIsFinished);
        stream.reset();
        EXPECT_EQ(target->GetSize(), size);
    }
}

TEST(CompressingStream, CopesWithATargetThatThrows) {
    struct Target final : Common::o_file {
        void Write(const void*, size_t size, size_t& written) override {
            if (has_no_memory) throw std::bad_alloc();
            total += written = size;
        }
        size_t total = 0;
        bool has_no_memory = false;
    };
    // Long enough that the stream can't hold everything back and has to call the target within the
    // write.
    const std::string data = MakeData(8'000'000);
    for (Kind kind : kKinds) {
        kind.has_checksum = false;
        const auto target = std::make_shared<Target>();
        auto stream = Create(target, kind);
        target->has_no_memory = true;
        size_t count;
        EXPECT_THROW(stream->Write(data.data(), data.size(), count), std::bad_alloc);
        target->has_no_memory = false;
        const size_t total = target->total;
        stream.reset();
        EXPECT_EQ(target->total, total) << "a stream with a hole";

        stream = Create(target, kind);
        Write(*stream, "a", 1);
        target->has_no_memory = true;
        // The destructor still has to write the end and meets the exception. If it let that out,
        // the process would terminate.
        stream.reset();
    }
}

TEST(CompressingStream, BeginsAnewAfterAFailure) {
    const std::string data = MakeData(8'000'000);
    for (const Kind kind : kKinds) {
        const auto target = std::make_shared<OFileOverBlob>();
        const auto stream = Create(target, kind, true);
        target->SetError(Error(Messages::Canceled));
        size_t count;
        stream->Write(data.data(), data.size(), count);
        EXPECT_EQ(stream->TakeError().GetCode(), Messages::Canceled.code);
        // Removes what reached the target before the failure, so that only the new stream is
        // compared. It must equal one from a fresh object, with nothing left over from the failed
        // data.
        target->GetBlob().clear();
        Write(*stream, "again", 5);
        stream->Flush();
        EXPECT_TRUE(ToText(*target) == Compress("again", kind)) << kind.level;
    }
}

}  // namespace
}  // namespace VizOdiziv
