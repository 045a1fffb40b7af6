/*
 * Checks the end that a stream writer puts behind its payload: a record that describes the stream,
 * the length of that record and a signature. Streams are written through CreateStreamWriter and
 * closed with a flush, or put together by hand where the writer would not make them. The results
 * are compared as raw bytes, read back with OpenStreamReader, judged by CheckStreamIntegrity,
 * whose error is empty for a whole stream, or searched for by FindLastStreamEnd.
 */
#include "archive/places/meta/stream_format.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include <fstream>

#include "archive/places/meta/trailing_record.h"
#include "core/file/checked_operations.h"
#include "core/file/memory_file.h"
#include "core/file/posix_file.h"
#include "support/hex.h"
#include "support/memory_streams.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::MemoryFile;

// In memory the first three fields have their low byte first, so the id is written as 00 01 02 up
// to 0F, and a swapped byte shows at once.
const Common::Guid kArchive{
    0x03020100, 0x0504, 0x0706, {0x08, 0x09, 0x0A, 0x0B, 0x0C, 0x0D, 0x0E, 0x0F}};

// Leaves the position behind the bytes, so that the next write adds to them.
std::shared_ptr<MemoryFile> MakeFile(std::string_view bytes) {
    const auto file = std::make_shared<MemoryFile>();
    Common::CheckedWrite(*file, bytes.data(), bytes.size());
    return file;
}

std::string GetBytes(MemoryFile& file) { return {file.GetData(), file.GetSize()}; }

StreamDescription Describe(uint32_t kind = KIND_DATA) {
    return {.Version = 4, .Kind = kind, .Name = u"x", .ArchiveId = kArchive};
}

// Adds a stream's payload and its end to the file.
void Append(const std::shared_ptr<MemoryFile>& file, std::string_view payload,
            uint32_t kind = KIND_DATA) {
    // An earlier read may have left the position elsewhere, and the writer starts where the file
    // stands.
    file->SeekEnd(0);
    const auto writer = CreateStreamWriter(file, Describe(kind));
    Common::CheckedWrite(*writer, payload.data(), payload.size());
    // The flush is what puts the end behind the payload, even where no payload was written.
    Common::CheckedFlush(*writer);
}

std::string ReadPayload(const std::shared_ptr<MemoryFile>& file) {
    StreamDescription description;
    const auto payload = OpenStreamReader(file, description);
    // This size leaves out the last end, but counts older ends that an extended stream has within.
    std::string bytes(payload->GetSize(), '\0');
    Common::CheckedRead(*payload, bytes.data(), bytes.size());
    return bytes;
}

TEST(ArchiveStreams, EndInTheirDescription) {
    const auto file = MakeFile("");
    Append(file, "abc");
    const std::string bytes = GetBytes(*file);
    // The record runs from A5 to the archive version 8 and has 72 bytes, hence the 48 in the eight
    // bytes of length. C2 41 24 35 is the CRC-32 of "abc", 0x352441C2, with the low byte first. In
    // all there are 3 + 72 + 8 + 4 = 87 bytes.
    EXPECT_EQ(Hex({bytes.begin(), bytes.end()}),
              "61 62 63 "
              "A5 76 FE A8 03 04 "
              "01 82 04 00 00 00 "
              "02 82 01 00 00 00 "
              "03 AA 01 78 "
              "00 81 04 01 A7 10 00 01 02 03 04 05 06 07 08 09 0A 0B 0C 0D 0E 0F "
              "05 83 03 00 00 00 00 00 00 00 "
              "06 82 C2 41 24 35 "
              "07 82 A3 40 BC D4 "
              "08 82 08 00 00 00 "
              "48 00 00 00 00 00 00 00 "
              "41 50 50 32");
    EXPECT_EQ(ReadPayload(file), "abc");

    // An extended stream keeps the old end.
    Append(file, "def");
    EXPECT_EQ(ReadPayload(file), bytes + "def");
    EXPECT_FALSE(CheckStreamIntegrity(file));
}

TEST(ArchiveStreams, HaveNoEndBehindAHole) {
    const auto streams = std::make_shared<MemoryStreams>();
    Common::String name;
    const auto writer = CreateStreamWriter(streams->CreateStream(u"x", 0, name), Describe());
    streams->FillAfter(2);
    EXPECT_TRUE(ThrownError([&] { Common::CheckedWrite(*writer, "abc", 3); }));
    streams->Restart();
    // There is room again, but the "c" is missing. An end written now would describe a payload
    // that is not there, so the writer has to remember its failure.
    EXPECT_TRUE(ThrownError([&] { Common::CheckedFlush(*writer); }));
    EXPECT_EQ(streams->Load(u"x"), "ab");
}

TEST(ArchiveStreams, ShowEveryDamage) {
    const auto whole = MakeFile("");
    Append(whole, "abc");
    const std::string bytes = GetBytes(*whole);
    // For each of the 87 positions two bits are flipped, then the tail from there on is cut off,
    // then the head up to and including it. Both cuts go as far as an empty file.
    for (size_t i = 0; i < bytes.size(); ++i) {
        for (const int bit : {0, 3}) {
            std::string damaged = bytes;
            damaged[i] ^= 1 << bit;
            EXPECT_TRUE(CheckStreamIntegrity(MakeFile(damaged))) << i << ' ' << bit;
        }
        EXPECT_TRUE(CheckStreamIntegrity(MakeFile(bytes.substr(0, i)))) << i;
        EXPECT_TRUE(CheckStreamIntegrity(MakeFile(bytes.substr(i + 1)))) << i;
    }

    // One bit makes the length lead to the description before.
    Append(whole, std::string(44, 'd'));
    std::string damaged = GetBytes(*whole);
    // The length starts 12 bytes before the end of the file, low byte first. 0x48 becomes 0xC8,
    // 200 instead of 72. The file has 87 + 44 + 84 = 215 bytes, so the length is at 203 and the
    // record would start at 3, exactly where the first one does.
    damaged[damaged.size() - 12] ^= 0x80;
    EXPECT_TRUE(CheckStreamIntegrity(MakeFile(damaged)));
}

TEST(ArchiveStreams, OfOtherVersions) {
    // Version 2 goes with content version 1, version 3 with 3 and version 4 with 4. Before version
    // 4 the archive version is not taken from the record: 8 is set, but 1 or 2 is read.
    const struct {
        uint32_t version, archive_version;
        uint8_t content_version;
        uint32_t error, read_archive_version;
    } cases[] = {
        {2, 8, 1, 0, 1},       {2, 8, 2, 0x4000D, 0},   {3, 8, 3, 0, 2},
        {4, 8, 4, 0, 8},       {4, 7, 4, 0, 7},         {4, 9, 4, 0x15E0022, 0},
        {4, 8, 3, 0x4000D, 0}, {5, 8, 5, 0x1650004, 0}, {1, 8, 1, 0x4000D, 0},
    };
    for (const auto& c : cases) {
        StreamDescription description = Describe();
        description.Version = c.version;
        description.ArchiveVersion = c.archive_version;
        // Chains the checksum over the fields in a fixed order, so that it is right in each case
        // and a refusal comes from the versions alone.
        const auto add = [&](const auto& value, size_t size) {
            description.HeaderCrc =
                crc32_z(description.HeaderCrc, reinterpret_cast<const Bytef*>(&value), size);
        };
        add(description.Version, 4);
        add(description.Kind, 4);
        // Two bytes are the one UTF-16 unit of the name, without its terminator.
        add(u"x", 2);
        add(description.ArchiveId, 16);
        add(description.DataSize, 8);
        add(description.DataCrc, 4);
        if (c.version > 3) add(description.ArchiveVersion, 4);

        Serialization::FlatSerializer record(3, c.content_version, Serialization::Utf8Strings);
        Serialization::WriteFields(record, description);
        const auto file = std::make_shared<MemoryFile>();
        // This writes the record and its length, but not the signature, which has to follow.
        WriteFooter(*file, record.TakeResult());
        Common::CheckedWrite(*file, "APP2", 4);

        StreamDescription read;
        const Error error = ThrownError([&] { OpenStreamReader(file, read); });
        EXPECT_EQ(error.GetCode(), c.error) << c.version << ' ' << int(c.content_version);
        if (c.error == 0) {
            EXPECT_EQ(read.ArchiveVersion, c.read_archive_version);
        }
    }
}

TEST(ArchiveStreams, AreFoundBeforeWhatWasCutOff) {
    const auto file = MakeFile("");
    Append(file, std::string(3'000'000, 'a'), KIND_ARCHIVE_DATA);
    const uint64_t first = file->GetSize();
    Append(file, "b");
    const uint64_t second = file->GetSize();
    // What lies behind: a new payload, full of signatures, and most of an end.
    std::string rest;
    while (rest.size() < (1 << 20)) rest += "APP2";
    // Starts behind the "b" and stops one byte short, so the last signature lacks its "2".
    rest += GetBytes(*file).substr(first + 1, second - first - 2);
    for (const size_t size : {size_t{0}, size_t{1}, size_t{4096}, rest.size()}) {
        Common::CheckedWrite(*file, rest.data(), size);
        const auto end = FindLastStreamEnd(*file, 0, file->GetSize());
        ASSERT_TRUE(end) << size;
        EXPECT_EQ(end->end, second);
        // The payload reaches back to the start of the file, over the first stream and its end,
        // while DataSize counts just the byte that the second writer added.
        EXPECT_EQ(end->payload_size, first + 1);
        EXPECT_EQ(end->description.DataSize, 1u);

        const auto accepted = FindLastStreamEnd(*file, 0, file->GetSize(), [](const auto& found) {
            return found.description.Kind == KIND_ARCHIVE_DATA;
        });
        ASSERT_TRUE(accepted) << size;
        EXPECT_EQ(accepted->end, first);
        EXPECT_FALSE(FindLastStreamEnd(*file, second, file->GetSize()));
        file->Truncate(second);
        file->SeekEnd(0);
    }
    EXPECT_FALSE(FindLastStreamEnd(*file, 0, first - 1));

    // The end of a newer program matters only where it is not some data of users.
    StreamDescription newer = Describe();
    newer.Version = 5;
    newer.ArchiveVersion = 9;
    Common::CheckedFlush(*CreateStreamWriter(file, newer));
    const auto find = [&](uint32_t version) {
        return FindLastStreamEnd(*file, 0, file->GetSize(), [&](const auto& found) {
            return found.description.Version == version;
        });
    };
    // A filter that turns the newer end down keeps its version from being an error, and the search
    // goes on to the one before. Once accepted, it fails as version 5 does above.
    EXPECT_EQ(find(4)->end, second);
    EXPECT_EQ(ThrownError([&] { find(5); }).GetCode(), 0x1650004u);
}

TEST(StreamWithFooter, RefusesALengthThatLies) {
    // Only three bytes precede the length, so 4 is too much already. Adding the eight bytes of the
    // length itself makes ~0 wrap around to 7 and ~7 to 0, which would look small enough, and the
    // last value is negative if taken as signed.
    for (const uint64_t length : {uint64_t{4}, ~uint64_t{0}, ~uint64_t{7}, uint64_t{1} << 63}) {
        const auto file = MakeFile("abc");
        Common::CheckedWrite(*file, &length, sizeof length);
        EXPECT_EQ(ThrownError([&] { ReadFooter(*file); }).GetCode(), 0x40005u) << length;
    }
    EXPECT_EQ(ThrownError([&] { ReadFooter(*MakeFile("abc")); }).GetCode(), 0x40005u);

    // A file costs nothing, however long it is.
    const TemporaryFolder folder;
    const std::string path = folder.Path() / "sparse";
    constexpr uint64_t kLength = 1 << 30;
    // The temporary stream is closed at the end of this statement, so the bytes are in the file
    // before it is opened below.
    std::ofstream(path).seekp(kLength).write(reinterpret_cast<const char*>(&kLength), 8);
    Common::posix_file sparse(open(path.c_str(), O_RDONLY | O_CLOEXEC), 0);
    // Here the length is true, for 1 GiB does precede it. The bounds can't refuse it, only the
    // limit for records, hence the other code.
    EXPECT_EQ(ThrownError([&] { ReadFooter(sparse); }).GetCode(), 0x4000Du);
    const std::vector<uint8_t> too_long(kLargestRecord + 1);
    EXPECT_TRUE(ThrownError([&] { WriteFooter(*MakeFile(""), too_long); }));
}

}  // namespace
}  // namespace VizOdiziv
