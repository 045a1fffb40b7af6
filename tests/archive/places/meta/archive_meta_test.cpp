/*
 * These tests follow an archive's metadata from its bytes to its users. A record is read from the
 * footer of a file into ArchiveMeta and saved again, and the stream table and the backups accessor
 * are then checked on small hand-made records. The accessor tests go through sizes, volumes to
 * delete, changes from a second thread and the request that announces a backup to the file.
 * Expected numbers can be worked out from the session offsets given in each test.
 */
#include "archive/places/meta/archive_meta.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <thread>

#include "archive/places/meta/trailing_record.h"
#include "backup/ioctl_requests.h"
#include "core/file/memory_file.h"
#include "io/files/file_delegate.h"
#include "support/hex.h"
#include "support/memory_streams.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Guid;
using Common::MemoryFile;
using Common::String;

// Fills the whole object with one byte, so the order of its fields doesn't matter when it is
// compared with the stored bytes.
Guid MakeGuid(uint8_t byte) {
    Guid guid;
    std::memset(static_cast<void*>(&guid), byte, sizeof guid);
    return guid;
}

uint64_t NoOtherStreams(const ArchiveSessionMetaEntry&) { return 0; }

TEST(ArchiveMeta, IsStoredAsItWasRead) {
    const std::string stored =
        "A5 76 FE A8 03 01 "
        "00 81 01 01 A7 10 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 11 "
        "00 81 02 01 A3 01 "
        "00 81 02 01 AA 01 61 02 AA 02 66 31 03 83 01 00 00 00 00 00 00 00 04 83 02 00 00 00 "
        "00 00 00 00 05 83 03 00 00 00 00 00 00 00 "
        "00 81 03 01 A3 01 "
        "00 81 02 01 AA 01 62 02 AA 02 66 32 03 83 04 00 00 00 00 00 00 00 04 83 05 00 00 00 "
        "00 00 00 00 05 83 06 00 00 00 00 00 00 00 "
        "00 81 04 01 A3 01 "
        "00 81 02 00 81 01 01 A7 10 22 22 22 22 22 22 22 22 22 22 22 22 22 22 22 22 02 83 07 "
        "00 00 00 00 00 00 00 03 83 08 00 00 00 00 00 00 00 04 83 00 00 00 00 00 00 00 00 "
        "00 81 05 01 A3 01 "
        "00 81 02 01 AA 01 6B 02 AA 01 76 "
        "00 81 06 01 A7 10 33 33 33 33 33 33 33 33 33 33 33 33 33 33 33 33";
    std::vector<uint8_t> bytes;
    // A byte takes three characters, two digits and a space. The last has no space behind it, but
    // its two digits are still there, so the loop needs no special case.
    for (size_t i = 0; i < stored.size(); i += 3)
        bytes.push_back(std::stoi(stored.substr(i, 2), nullptr, 16));
    MemoryFile file;
    WriteFooter(file, bytes);

    ArchiveMeta meta(file, 0, nullptr, NoOtherStreams, 7);
    EXPECT_EQ(meta.GetArchiveId(), MakeGuid(0x11));
    EXPECT_EQ(meta.GetArchiveVersion(), 7u);
    EXPECT_EQ(meta.GetMetadataUpdateId(), MakeGuid(0x33));
    const ArchiveStreamMetaEntry stream = meta.GetStreamsMeta()->GetStreamByName(u"a");
    EXPECT_EQ(stream.RealName, u"f1");
    // Packs three fields into one check: identifier 1, offset 2 and size 3 give 100 + 20 + 3.
    EXPECT_EQ(stream.Identifier * 100 + stream.Offset * 10 + stream.Size, 123u);
    EXPECT_EQ(meta.GetStreamsMeta()->GetDeletedStreams().at(0).RealName, u"f2");
    EXPECT_EQ(meta.GetRecord()->StorageProperties[u"k"], u"v");

    MemoryFile saved;
    meta.Save(saved);
    EXPECT_EQ(Hex(ReadFooter(saved)), stored);

    // Cut anywhere, or with a number that lies, it is an error and costs no memory.
    for (size_t i = 0; i < bytes.size(); ++i) {
        MemoryFile cut, damaged;
        WriteFooter(cut, std::span(bytes).first(i));
        // Each proper prefix must be refused, the empty one at i = 0 included.
        EXPECT_TRUE(ThrownError([&] { ArchiveMeta(cut, 0, nullptr, NoOtherStreams, 8); })) << i;
        std::vector<uint8_t> flipped = bytes;
        flipped[i] = ~flipped[i];
        WriteFooter(damaged, flipped);
        // The result is dropped because a changed byte, such as one inside an identifier, may
        // still leave a readable record. What counts is that the call comes back with a record or
        // an error.
        ThrownError([&] { ArchiveMeta(damaged, 0, nullptr, NoOtherStreams, 8); });
    }
}

TEST(ArchiveStreamsMeta, KeepsDeletedStreamsUntilTheirFilesAreGone) {
    ArchiveMeta meta(nullptr, NoOtherStreams);
    ArchiveStreamsMeta& streams = *meta.GetStreamsMeta();
    const auto names = [](const std::vector<ArchiveStreamMetaEntry>& rows) {
        String text;
        for (const ArchiveStreamMetaEntry& row : rows) text += row.Name + row.RealName + u" ";
        return text;
    };
    streams.Create({u"a", u"1"});
    streams.Create({u"b", u"2"});
    // A name can be in use once among the live streams. After MarkDeleted it is free again, though
    // the old row is kept.
    EXPECT_EQ(ThrownError([&] { streams.Create({u"a", u"3"}); }).GetCode(), 0x1650006u);
    streams.MarkDeleted(u"a");
    streams.Create({u"a", u"3"});
    streams.UpdateStream({u"b", u"4"});
    // The update leaves b in its place, while the new a goes to the end: b4 comes before a3.
    EXPECT_EQ(names(streams.GetStreams()), u"b4 a3 ");
    streams.MarkAllDeleted();
    EXPECT_EQ(names(streams.GetStreams()), u"");
    EXPECT_EQ(names(streams.GetDeletedStreams()), u"a1 b4 a3 ");
    // Takes the real name, since two deleted rows are now called a and just the file tells them
    // apart.
    streams.RemoveDeletedStream(u"4");
    EXPECT_EQ(names(streams.GetDeletedStreams()), u"a1 a3 ");

    // Asking for an absent stream this way is no error, unlike the calls below.
    EXPECT_FALSE(streams.FindStream(u"a"));
    for (const auto& call : std::vector<std::function<void()>>{
             [&] { streams.GetStreamByName(u"x"); }, [&] { streams.MarkDeleted(u"x"); },
             [&] {
                 streams.UpdateStream({u"x", u""});
             },
             [&] { streams.RemoveDeletedStream(u"x"); }})
        EXPECT_EQ(ThrownError(call).GetMessage(),
                  u"The archive stream with name 'x' does not exist.");
}

TEST(BackupsAccessor, TellsWhereBackupsLieAndFreesTheirVolumes) {
    const auto streams = std::make_shared<MemoryStreams>();
    streams->VolumeSize = 100;
    streams->Store(u"site.qxf", std::string(950, 'x'));
    const std::shared_ptr data = streams->OpenStream(u"site.qxf", 0);
    const auto raw = std::make_shared<RawArchiveMeta>();
    // After the identifier come the data size, the offset of the metadata and its size. The third
    // session has no size, so its metadata reaches to the end given to the accessor: 950 - 600 =
    // 350.
    raw->Sessions = {{MakeGuid(1), 5, 100, 150}, {MakeGuid(2), 6, 250, 350}, {MakeGuid(3), 7, 600}};
    const auto other_size = [](const auto& session) { return session.DataSize * 1000; };
    BaseBackupsAccessor backups(data, 950, raw, other_size);

    const BackupInfo first = backups.GetBackupInfo(MakeGuid(1));
    EXPECT_EQ(first.MetaSize, 250u);  // with what stands before it
    // Bytes 0 to 250 touch three volumes of 100 bytes.
    EXPECT_EQ(first.MetaVolumes, (std::set<uint32_t>{0, 1, 2}));
    // 5 * 1000 from other_size and the 250 bytes of metadata.
    EXPECT_EQ(first.BackupSize, 5250u);
    const BackupInfo last = backups.GetBackupInfo(MakeGuid(3));
    EXPECT_EQ(last.MetaOffset, 600u);
    EXPECT_EQ(last.MetaSize, 350u);
    EXPECT_EQ(ThrownError([&] { backups.GetBackupInfo(MakeGuid(4)); }).GetCode(), 0x1650012u);

    for (const uint64_t size : {120, 1000}) {  // the first volume has a part of it, or all backups
        streams->VolumeSize = size;
        streams->Store(u"other.qxf", std::string(950, 'x'));
        BaseBackupsAccessor others(streams->OpenStream(u"other.qxf", 0), 950, raw, other_size);
        // With volumes of 100 bytes, volume 0 ended where the backup begins, at 100, and its bytes
        // were counted. Here volume 0 reaches into the backup or past it, so the backup counts its
        // own 150 bytes alone.
        EXPECT_EQ(others.GetBackupInfo(MakeGuid(1)).MetaSize, 150u) << size;
    }

    // Volume 2 has the end of the first backup, and 9 the beginning of the new metadata.
    backups.RemoveBackups({MakeGuid(2), MakeGuid(3), MakeGuid(4)});
    // The unknown fourth identifier is passed over without an error. Removal changes the sessions
    // at once, but the volumes stay until DeleteRemovedVolumes.
    EXPECT_EQ(raw->Sessions.size(), 1u);
    EXPECT_EQ(streams->GetDeletedVolumes(u"site.qxf"), std::set<uint32_t>());
    // Lengthens the file from 950 to 1000 bytes, as new metadata would.
    data->OpenForWrite()->Truncate(1000);
    backups.DeleteRemovedVolumes();
    // The first backup ends at 250, inside volume 2, and the new metadata starts at 950, inside
    // volume 9. Just the volumes wholly between them may go.
    EXPECT_EQ(streams->GetDeletedVolumes(u"site.qxf"), (std::set<uint32_t>{3, 4, 5, 6, 7, 8}));
}

// A location may delete on a thread of its own.
TEST(BackupsAccessor, ListsBackupsWhileTheyChange) {
    const auto streams = std::make_shared<MemoryStreams>();
    streams->Store(u"site.qxf", "x");
    ArchiveMeta meta(streams->OpenStream(u"site.qxf", 0), NoOtherStreams);
    meta.AddSession({MakeGuid(0), 0, 100});
    std::atomic<bool> has_begun = false, is_done = false;
    std::thread changes([&] {
        // The flag is set after a full round of adding and removing, so the reads below start
        // while the sessions are really changing.
        for (; !is_done; has_begun = true) {
            meta.AddSession({MakeGuid(1), 0, 200});
            meta.GetBackupsAccessor()->RemoveBackups({MakeGuid(1)});
        }
    });
    while (!has_begun) std::this_thread::yield();
    // The session at offset 100 is never touched by the other thread, so every read must find it,
    // whatever happens to its neighbour.
    for (int i = 0; i < 1000; ++i)
        EXPECT_EQ(meta.GetBackupsAccessor()->GetBackupInfo({}).MetaOffset, 100u);
    // Must come before the join, or the thread would never leave its loop.
    is_done = true;
    changes.join();
}

TEST(BackupsAccessor, TellsTheFileOnceWhichBackupComes) {
    class File final : public RioFileDelegate {
    public:
        File() : RioFileDelegate(std::make_shared<MemoryFile>()) {}
        void IOCTL(Common::IoctlRequest& request) override {
            ++count;
            // The cast is unchecked and relies on the accessor sending no other kind of request to
            // this file.
            EXPECT_EQ(static_cast<PtnfIoctlRequest&>(request).backup_id, MakeGuid(2));
            EXPECT_EQ(static_cast<PtnfIoctlRequest&>(request).ancestor_id, MakeGuid(1));
            RioFileDelegate::IOCTL(request);  // unknown, which is no failure
        }
        int count = 0;
    } file;
    BaseBackupsAccessor backups(nullptr, 0, std::make_shared<RawArchiveMeta>(), NoOtherStreams);
    EXPECT_FALSE(backups.WriteBackupDependencies(file));
    // The ancestor comes first and the backup second, as the checks in IOCTL show.
    backups.SetBackupDependencies(MakeGuid(1), MakeGuid(2));
    EXPECT_TRUE(backups.WriteBackupDependencies(file));
    // Still true, but the request isn't sent again, so the count stays at 1.
    EXPECT_TRUE(backups.WriteBackupDependencies(file));
    EXPECT_EQ(file.count, 1);
}

}  // namespace
}  // namespace VizOdiziv
