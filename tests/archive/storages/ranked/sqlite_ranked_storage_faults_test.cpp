// A backup that breaks off must leave all earlier ones, and the next one must succeed.

#include <gtest/gtest.h>
#include <sys/fsuid.h>

#include "archive/items/messages.h"
#include "archive/places/locations/location_stream_accessor.h"
#include "archive/storages/ranked/messages.h"
#include "core/file/messages.h"
#include "platform/agent/folder_location.h"
#include "support/disk_faults.h"
#include "support/memory_place.h"
#include "support/place_backup.h"
#include "support/storage_session.h"
#include "support/temp_directory.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

namespace fs = std::filesystem;
using Common::Error;

// The tests write backups undisturbed, let another backup or a deletion run into a fault, and look
// at what is left. Those with a loop move the point of the fault on until the work ends before
// reaching it, so their last round runs undisturbed.
class SqliteRankedStorageFaults : public testing::Test {
protected:
    static std::shared_ptr<ArchivePlace> Open(const std::shared_ptr<BackupStreamAccessor>& streams,
                                              uint32_t mode) {
        return CreateThreadSafeArchivePlace(
            CreateMappingArchivePlace(OpenAppArchiveData(u"site", streams, false), u"site", streams,
                                      CreateArchiveNullLockFactory()->CreateLock(u""), mode));
    }
    static Error Backup(const std::shared_ptr<BackupStreamAccessor>& streams, int64_t time,
                        uint32_t mode = MODE_APPEND) {
        // Opening the place is inside the call too, so a failure there is returned like one in
        // Write or Commit. An empty error means success.
        return ThrownError([&] {
            StorageSession session(Open(streams, mode), mode);
            session.Write(MakeBackup(time));
            session.Commit();
        });
    }
    static std::string Describe(const std::shared_ptr<BackupStreamAccessor>& streams) {
        return StorageSession(Open(streams, MODE_READ), MODE_READ).Describe();
    }

    static void WriteFirst(const std::shared_ptr<BackupStreamAccessor>& streams) {
        ASSERT_FALSE(Backup(streams, 1));
        ASSERT_FALSE(Backup(streams, 2, MODE_APPEND_NEW));
    }
    static std::shared_ptr<MemoryStreams> Copy(MemoryStreams& streams) {
        const auto copy = std::make_shared<MemoryStreams>();
        // Each round breaks a copy, so that its damage and faults don't reach the next one.
        for (const auto& name : streams.GetNames()) copy->Store(name, streams.Load(name));
        return copy;
    }
    static bool TellsFullDisk(const Error& error) {
        return error.FindByCode(Messages::DiskFull.code) ||
               error.FindByCode(Messages::MetadataVolumeFull.code);
    }
    // After a third backup, which may have failed.
    static void Check(const std::shared_ptr<BackupStreamAccessor>& streams, bool is_complete) {
        const std::string shown = Describe(streams);
        // The third backup has to be there whole or not at all, and is_complete rules out the
        // latter. It may be there even after a failure, if the fault came late enough. The fourth
        // backup then shows that no remains stand in the way.
        const bool is_there = shown == DescribeBackups(BackupTimes{1, 2, 3});
        ASSERT_TRUE(is_there || (!is_complete && shown == DescribeBackups(BackupTimes{1, 2})))
            << shown;
        ASSERT_FALSE(Backup(streams, 4));
        ASSERT_EQ(Describe(streams),
                  DescribeBackups(is_there ? BackupTimes{1, 2, 3, 4} : BackupTimes{1, 2, 4}));
    }

    const TempDirectory copies_;
};

TEST_F(SqliteRankedStorageFaults, ACallThatFails) {
    const auto before = std::make_shared<MemoryStreams>();
    WriteFirst(before);
    constexpr size_t kStep = 17;
    bool was_reached = true;
    for (size_t point = 0; was_reached; point += kStep) {
        SCOPED_TRACE(point);
        const auto streams = Copy(*before);
        size_t calls_left = point;
        streams->OnCall = [&](const std::string&) {
            // The counter runs from point down to 0, where the call fails and the decrement wraps
            // it to the greatest value. So just one call fails, and calls_left > point tells
            // afterwards that it was reached. With point 17 and only 10 calls, 7 is left and the
            // loop ends.
            if (calls_left-- == 0) throw Error(Messages::OperationNotSupported);
        };
        const Error error = Backup(streams, 3);
        // Check uses the same streams, and its calls must be neither counted nor failed.
        streams->OnCall = nullptr;
        was_reached = calls_left > point;
        // A failed call may be survived, but if Backup reports success, the third backup has to be
        // there.
        Check(streams, !error);
    }
}

TEST_F(SqliteRankedStorageFaults, ADeathAPowerCutOrAFullDisk) {
    const auto before = std::make_shared<MemoryStreams>();
    WriteFirst(before);
    constexpr uint64_t kStep = 30'011;  // bytes
    for (const DiskFault fault : {DiskFault::KILL, DiskFault::FULL, DiskFault::POWER_CUT}) {
        bool was_reached = true;
        for (uint64_t point = 0; was_reached; point += kStep) {
            SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at " << point);
            const auto streams = Copy(*before);
            if (fault == DiskFault::FULL)
                streams->FillAfter(point);
            else
                streams->KillAfter(point);
            const Error error = Backup(streams, 3);
            // Lets the streams work again and tells whether the fault struck.
            was_reached = streams->Restart();
            if (fault == DiskFault::FULL) {
                // A process on a full disk lives on and must report it, so error and fault go
                // together. After a kill the error isn't looked at.
                EXPECT_EQ(!error, !was_reached);
                EXPECT_EQ(TellsFullDisk(error), was_reached);
            }
            // A power cut begins as a kill; what it does on top comes after the restart.
            if (fault == DiskFault::POWER_CUT) streams->CutPower(point);
            Check(streams, !was_reached);
        }
    }
}

TEST_F(SqliteRankedStorageFaults, ADeletionThatBreaksOff) {
    const auto before = std::make_shared<MemoryStreams>();
    WriteFirst(before);
    ASSERT_FALSE(Backup(before, 3, MODE_APPEND_NEW));
    for (const int64_t time : {1, 3})
        for (const DiskFault fault : {DiskFault::KILL, DiskFault::FULL, DiskFault::POWER_CUT}) {
            // The points are 0 to 10 one by one, then 2009, 4008 and so on.
            bool was_reached = true;
            // The first bytes are deleted streams.
            for (uint64_t point = 0; was_reached; point += point < 10 ? 1 : 1999) {
                SCOPED_TRACE(testing::Message()
                             << "backup " << time << ", fault " << int(fault) << " at " << point);
                const auto streams = Copy(*before);
                if (fault == DiskFault::FULL)
                    streams->FillAfter(point);
                else
                    streams->KillAfter(point);
                // The error is dropped, as only the state of the archive counts.
                ThrownError([&] {
                    StorageSession session(Open(streams, MODE_MODIFY), MODE_MODIFY);
                    session.Delete({time});
                    session.Commit();
                });
                was_reached = streams->Restart();
                if (fault == DiskFault::POWER_CUT) streams->CutPower(point);

                BackupTimes left{1, 2, 3};
                // Either all three are left or just the deleted one is gone; any third state fails
                // the comparison below.
                if (Describe(streams) != DescribeBackups(left)) left.erase(time);
                ASSERT_EQ(Describe(streams), DescribeBackups(left));
                // A deletion that met no fault must have happened.
                ASSERT_TRUE(was_reached || !left.contains(time));
                ASSERT_FALSE(Backup(streams, 4, MODE_APPEND_NEW));
                left.insert(4);
                ASSERT_EQ(Describe(streams), DescribeBackups(left));
            }
        }
}

TEST_F(SqliteRankedStorageFaults, DeniedAccess) {
    if (geteuid() != 0) GTEST_SKIP() << "needs another user to become";
    const TemporaryFolder archive;
    const auto open = [&] {
        return CreateLocationStreamAccessor(OpenFolderLocation(archive.Path()), {});
    };
    WriteFirst(open());
    fs::permissions(copies_.Path(), fs::perms::all);
    fs::permissions(archive.Path(), fs::perms::all);
    // One database of the newest chain keeps its permissions, while the other files are opened to
    // the user below.
    for (const auto& file : fs::directory_iterator(archive.Path()))
        if (file.path().string().find("bunch_2_rank_0") == std::string::npos)
            fs::permissions(file, fs::perms::all);
    // Changes only the user by which Linux checks file access, so the process stays root and can
    // switch back. That has to come before Check, which needs the denied file again.
    setfsuid(12345);
    const Error error = Backup(open(), 3, MODE_APPEND_NEW);
    setfsuid(0);
    EXPECT_TRUE(error.FindByCode(Messages::FileAccessDenied.code));
    Check(open(), false);
}

#ifndef __SANITIZE_THREAD__  // it allows no threads in a child
// The databases' local copies lie on the same disk.
TEST_F(SqliteRankedStorageFaults, ADeathOrAFullDiskInAFolder) {
    constexpr size_t kStep = 97;  // 1 takes minutes
    const TemporaryFolder folder;
    const fs::path archive = folder.Path() / "archive", before = folder.Path() / "before";
    const auto open = [&] { return CreateLocationStreamAccessor(OpenFolderLocation(archive), {}); };
    const auto damaged = std::make_shared<MemoryStreams>();
    WriteFirst(damaged);
    {
        const auto place = Open(damaged, MODE_MODIFY);
        // Makes a database of this archive unreadable. In the runs below it supplies an error that
        // may follow a full disk and must not be taken for one.
        WriteStream(*place->OpenForWrite(u"bunch_1_rank_1_meta.sqlite", STREAM_OLD_FORMAT), "text");
        CommitBackup(*place);
    }
    fs::create_directory(archive);
    WriteFirst(open());
    fs::copy(archive, before);
    for (const DiskFault fault : {DiskFault::KILL, DiskFault::FULL, DiskFault::POWER_CUT}) {
        bool was_reached = true;
        for (size_t point = size_t(fault); was_reached; point += kStep) {
            SCOPED_TRACE(testing::Message() << "fault " << int(fault) << " at " << point);
            fs::remove_all(archive);
            fs::copy(before, archive);
            // Runs in a child process, which a fault may kill, so the outcome comes back in run
            // and not through variables. Only with a full disk is the child required to end well.
            const FaultyRun run = RunWithFault(fault, point, [&] {
                const Error error = Backup(open(), 3);
                EXPECT_TRUE(!error || TellsFullDisk(error));
                const Error next_error = ThrownError([&] { Describe(damaged); });
                EXPECT_TRUE(next_error && !TellsFullDisk(next_error));
            });
            was_reached = run.was_reached;
            EXPECT_TRUE(run.is_successful || fault != DiskFault::FULL);
            Check(open(), !was_reached);
        }
    }
}

TEST_F(SqliteRankedStorageFaults, ADeletionMakesRoomOnAFullDisk) {
    const TemporaryFolder archive;
    const auto open = [&] {
        return CreateLocationStreamAccessor(OpenFolderLocation(archive.Path()), {});
    };
    WriteFirst(open());
    // At 0 there is no room from the start, and Delete has to work even so. Its effect is there
    // without a Commit.
    const FaultyRun run = RunWithFault(DiskFault::FULL, 0, [&] {
        StorageSession session(Open(open(), MODE_MODIFY), MODE_MODIFY);
        EXPECT_EQ(session.Delete({1}), BackupTimes{1});
    });
    EXPECT_TRUE(run.is_successful);
    EXPECT_EQ(Describe(open()), DescribeBackups(BackupTimes{2}));
}
#endif

}  // namespace
}  // namespace VizOdiziv
