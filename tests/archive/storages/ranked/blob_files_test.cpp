/*
 * Checks where the positional writer puts blocks and that the reader finds them there again, over
 * streams in memory. The fixture's streams outlive each place and writer, so the blocks of one
 * Backup meet those of the next, and Read opens a place of its own to see what has been stored. A
 * block is found by the name of its stream and a range of position and length. Other tests make
 * opening fail, fill the disk in the middle of a write, or keep the whole archive in one file.
 */
#include "archive/storages/ranked/blob_files.h"

#include <gtest/gtest.h>

#include "archive/places/single_file_place.h"
#include "archive/places/stream_names.h"
#include "support/memory_place.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

const String kName = GetRankBlobStreamName(2);

std::string ToText(Buffer& buffer) {
    return {reinterpret_cast<const char*>(buffer.GetData()), buffer.GetDataSize()};
}

class BlobFiles : public testing::Test {
protected:
    // Writes in one backup after the other, as into the same chain.
    template <class Write>
    void Backup(Write write) {
        // Place and writer are new in each call, so the end of a stream has to be found from what
        // is stored and cannot be remembered.
        const auto place = OpenMemoryPlace(streams_, MODE_APPEND);
        const auto writer = CreateMultiFilePositionalWriter(place, 7);
        write(*writer);
        writer->Close();
        place->Commit(NewGuid(), true);
    }

    static BlockRange Write(PositionalWriter& writer, const std::string& text,
                            const String& name = kName) {
        return writer.WriteBlock(name, *ToBuffer(text.data(), text.size()));
    }

    std::string Read(const BlockRange& range, const String& name = kName) {
        const auto reader =
            CreateMultiFilePositionalReader(OpenMemoryPlace(streams_, MODE_READ), 7);
        return ToText(*reader->ReadBlock(name, range));
    }

    const std::shared_ptr<MemoryStreams> streams_ = std::make_shared<MemoryStreams>();
};

TEST_F(BlobFiles, TellWhereEachBlockIs) {
    const String other_name = GetRankBlobStreamName(3);
    BlockRange second, third;
    Backup([&](PositionalWriter& writer) {
        EXPECT_EQ(Write(writer, "first"), (BlockRange{0, 5}));
        // Even an empty block gets a position, which is the end of the stream at that moment.
        EXPECT_EQ(Write(writer, ""), (BlockRange{5, 0}));
        second = Write(writer, "second");
        // Positions count within each stream, so another name begins at 0 again.
        EXPECT_EQ(Write(writer, "other", other_name), (BlockRange{0, 5}));
        writer.Close();
        third = Write(writer, "third");  // behind the end that the stream has got
    });
    EXPECT_EQ(Read({0, 5}), "first");
    EXPECT_EQ(Read({0, 5}, other_name), "other");
    EXPECT_EQ(Read(second), "second");
    EXPECT_EQ(Read(third), "third");

    Backup([&](PositionalWriter& writer) { third = Write(writer, "fourth"); });
    EXPECT_EQ(Read(second), "second");
    EXPECT_EQ(Read(third), "fourth");
}

TEST_F(BlobFiles, KeepBlobsOfAStreamThatFailsToOpen) {
    Backup([&](PositionalWriter& writer) { Write(writer, "first"); });
    Backup([&](PositionalWriter& writer) {
        streams_->OnCall = [](const std::string& call) {
            if (call.starts_with("OpenStream")) throw Error(Messages::DriveNotReady);
        };
        EXPECT_TRUE(ThrownError([&] { Write(writer, "second"); }));
        streams_->OnCall = nullptr;
        // A writer that took the failure for a missing stream would start at 0 and write over the
        // first block.
        EXPECT_GT(Write(writer, "second").Position, 5u);
    });
    EXPECT_EQ(Read({0, 5}), "first");
}

TEST_F(BlobFiles, CountWhatAFailedWriteHasLeft) {
    const auto place = OpenMemoryPlace(streams_, MODE_APPEND);
    const auto writer = CreateMultiFilePositionalWriter(place, 7);
    Write(*writer, "first");
    streams_->FillAfter(3);
    // Three of the six bytes still get through, so the stream ends at 5 + 3 = 8. The next block
    // must be placed there, as a writer that still counted 5 would return a range that begins with
    // the leftover bytes.
    EXPECT_EQ(ThrownError([&] { Write(*writer, "second"); }).GetCode(), Messages::DiskFull.code);
    streams_->Restart();
    EXPECT_EQ(Write(*writer, "third"), (BlockRange{8, 5}));
    EXPECT_TRUE(ThrownError([&] { writer->Close(); }));  // no place saves a stream with a hole
    // The failure has to stick, so that a repeated call does not pass for success.
    EXPECT_TRUE(ThrownError([&] { writer->Close(); }));
}

// On tape an archive is one file, and has one writer at a time.
TEST_F(BlobFiles, TakeTurnsOnTape) {
    const auto open = [&](uint32_t mode) {
        return CreateSingleStreamArchivePlace(nullptr, OpenAppArchiveData(u"site", streams_, false),
                                              CreateArchiveNullLockFactory()->CreateLock(u"site"),
                                              mode, u"tape", nullptr);
    };
    std::vector<std::pair<String, BlockRange>> blocks;
    const std::shared_ptr<ArchivePlace> place = open(MODE_APPEND_NEW);
    const auto writer = CreateMultiFilePositionalWriter(place, 7);
    // The ranks alternate, so the writer has to leave a stream and come back to it later. The text
    // is made before the element is added, so blocks[i] belongs to "blob i".
    for (const uint32_t rank : {1, 2, 1, 1, 2}) {
        const String name = GetRankBlobStreamName(rank);
        blocks.emplace_back(name, Write(*writer, "blob " + std::to_string(blocks.size()), name));
    }
    writer->Close();
    place->Commit(NewGuid(), true);
    place->Close();

    const auto reader = CreateMultiFilePositionalReader(open(MODE_READ), 7);
    for (size_t i = 0; i < blocks.size(); ++i)
        EXPECT_EQ(ToText(*reader->ReadBlock(blocks[i].first, blocks[i].second)),
                  "blob " + std::to_string(i));
}

}  // namespace
}  // namespace VizOdiziv
