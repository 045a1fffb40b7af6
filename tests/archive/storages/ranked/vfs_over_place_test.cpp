/*
 * Runs SQLite over databases that lie as streams in an archive place instead of on disk. Each test
 * stores the bytes of a real database in a place kept in memory, wraps that place in a VFS, opens
 * a database through it and counts rows, which makes SQLite fetch the pages of the table. Hooks
 * and delegates between the VFS and the place then bring in failures, short reads and a cancel,
 * and the tests look at the errors that come out at the top.
 */
#include "archive/storages/ranked/vfs_over_place.h"

#include <gtest/gtest.h>

#include <fstream>

#include "archive/storages/chains.h"
#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/db/sqlite_error.h"
#include "archive/storages/ranked/ranked_database_provider.h"
#include "archive/storages/ranked/sqlite_ranked_storage.h"
#include "core/file/messages.h"
#include "io/files/file_delegate.h"
#include "support/memory_place.h"
#include "support/place_backup.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using Data::Database;

// The database that statements make, byte for byte.
std::string MakeDatabase(const char* sql) {
    const TemporaryFolder folder;
    const std::filesystem::path path = folder.Path() / "database";
    // The database is a temporary that is gone at the end of this statement, so the file is read
    // only after it was let go. The folder lives until the bytes have been copied into the result.
    Data::OpenReadWriteDatabase(path.u16string()).ExecuteStatement(sql);
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator(file), {}};
}

// GoogleTest makes a new fixture for each test, so neither stored streams nor a hook left in
// OnCall reach the next one.
class VfsOverPlaceTest : public testing::Test {
protected:
    void Store(const String& name, const std::string& bytes) {
        WriteStream(*place_->OpenForWrite(name, STREAM_OLD_FORMAT), bytes);
    }

    // {0} stands for the schema of the database, so the same query serves a main database and an
    // attached one.
    static int Count(const Database& database) {
        return database.CreateCommand("SELECT count(*) FROM {0}.items")->ExecuteQuery().GetInt32(0);
    }

    // Declared before place_, which is opened over it, and kept so that a test can set OnCall
    // beneath the place.
    const std::shared_ptr<MemoryStreams> streams_ = std::make_shared<MemoryStreams>();
    const std::shared_ptr<ArchivePlace> place_ = OpenMemoryPlace(streams_, MODE_APPEND);
    // LIMIT ends the recursion at 3000 rows. With 100 bytes in each, the table takes more than
    // 300,000 bytes and so spans many pages.
    const std::string bytes_ = MakeDatabase(
        "CREATE TABLE items AS WITH r(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM r LIMIT 3000) "
        "SELECT n, zeroblob(100) FROM r");
};

TEST_F(VfsOverPlaceTest, ReadsDatabasesFromThePlace) {
    // A name outside ASCII has to survive the way through SQLite, which takes file names as UTF-8.
    Store(u"\u00e4.sqlite", bytes_);
    auto other = CreateVfsOverPlace(place_);
    const auto vfs = CreateVfsOverPlace(place_);
    // Two VFSs exist over one place at the same time; the end of the first must not take away the
    // second.
    other.reset();
    {
        // A journal that lies in the working folder is none of ours.
        const TemporaryFolder folder;
        // The working folder belongs to the whole process, so it is put back before the temporary
        // folder goes.
        const auto before = std::filesystem::current_path();
        std::filesystem::current_path(folder.Path());
        // SQLite looks for a rollback journal under the name of the database with "-journal"
        // added. The file must be neither applied nor deleted.
        std::ofstream("\u00e4.sqlite-journal") << std::string(5000, 'x');
        EXPECT_EQ(Count(Data::OpenReadOnlyDatabase(u"\u00e4.sqlite", vfs)), 3000);
        EXPECT_TRUE(std::filesystem::exists("\u00e4.sqlite-journal"));
        std::filesystem::current_path(before);
    }
    // SQLite opens an attached database with the VFS of its connection, so even the database in
    // memory is opened with vfs.
    const Database main = Data::OpenReadWriteDatabase(u":memory:", vfs);
    const Database database = Data::AttachDatabase(main.GetConnection(), u"\u00e4.sqlite", u"a");
    EXPECT_EQ(Count(database), 3000);
    // The connection itself may write, so the refusal has to come from the attached database.
    EXPECT_TRUE(ThrownError([&] { database.ExecuteStatement("DELETE FROM {0}.items"); }));
    EXPECT_EQ(Count(database), 3000);
}

TEST_F(VfsOverPlaceTest, GivesThePlacesErrorOnce) {
    Store(u"a", bytes_);
    const auto vfs = CreateVfsOverPlace(place_);
    const Error missing = ThrownError([&] { Data::OpenReadOnlyDatabase(u"missing", vfs); });
    EXPECT_TRUE(missing.FindByCode(0x1650005));

    const Database database = Data::OpenReadOnlyDatabase(u"a", vfs);
    // Set after the database was opened, so that only the later count runs into the failing reads.
    streams_->OnCall = [](const std::string& call) {
        if (call.starts_with("Read")) throw Error(Messages::DiskFull);
    };
    const Error error = ThrownError([&] { Count(database); });
    // The extended code is SQLITE_IOERR with a detail in the next byte: 10 + 1 * 256 = 266. The
    // error of the place is found in the same error.
    EXPECT_EQ(Data::Sqlite::GetSqliteResultCode(error), 266);  // SQLITE_IOERR_READ
    EXPECT_TRUE(error.FindByCode(Messages::DiskFull.code));
    streams_->OnCall = nullptr;
    // A mistake in SQL has nothing to do with the place, so the earlier DiskFull must not turn up
    // again as its reason.
    EXPECT_FALSE(ThrownError([&] { database.ExecuteStatement("SELECT missing"); }).GetReason());
    EXPECT_EQ(Count(database), 3000);

    const Error not_attached = ThrownError(
        [&] { Data::AttachDatabase(database.GetConnection(), u"missing", u"another"); });
    EXPECT_TRUE(not_attached.FindByCode(0x1650005));
}

TEST_F(VfsOverPlaceTest, RefusesDatabasesThatWereCut) {
    // 50 bytes end within the 100-byte header of SQLite. With its default pages of 4096 bytes, the
    // other sizes leave the first page alone, lack the last page, or lack one byte of it.
    for (const size_t size : {size_t{50}, size_t{4096}, bytes_.size() - 4096, bytes_.size() - 1}) {
        Store(u"a", bytes_.substr(0, size));
        const auto vfs = CreateVfsOverPlace(place_);
        EXPECT_TRUE(ThrownError([&] { Count(Data::OpenReadOnlyDatabase(u"a", vfs)); })) << size;
    }
}

// Files of other places give a few bytes at once, and an error at their end.
TEST_F(VfsOverPlaceTest, ReadsFilesOfEveryKind) {
    struct OddFile : RIFileDelegate {
        using RIFileDelegate::RIFileDelegate;
        void Read(void* buffer, size_t size, size_t& count) override {
            // At most 1000 bytes come at once, so a page of 4096 bytes takes five reads, the last
            // of 96 bytes.
            RIFileDelegate::Read(buffer, std::min<size_t>(size, 1000), count);
            if (!count) SetError(Error(Messages::EndOfFile));
        }
    };
    struct OddPlace : ArchivePlaceDelegate {
        using ArchivePlaceDelegate::ArchivePlaceDelegate;
        // Besides odd files, two names give odd results: no file at all, and an exception that is
        // not an Error.
        std::shared_ptr<Common::ri_file> OpenForRead(const String& name, uint32_t flags) override {
            if (name == u"null") return nullptr;
            if (name == u"foreign") throw std::runtime_error("foreign");
            return std::make_shared<OddFile>(ArchivePlaceDelegate::OpenForRead(name, flags));
        }
    };
    Store(u"a", bytes_);
    Store(u"empty", "");
    const auto vfs = CreateVfsOverPlace(std::make_shared<OddPlace>(place_));
    EXPECT_EQ(Count(Data::OpenReadOnlyDatabase(u"a", vfs)), 3000);
    // SQLite takes an empty file for a database without tables, so the end-of-file error on the
    // very first read must not count as a failure.
    EXPECT_FALSE(Data::OpenReadOnlyDatabase(u"empty", vfs).TableExists("items"));
    for (const char16_t* name : {u"null", u"foreign"}) {
        EXPECT_EQ(ThrownError([&] { Data::OpenReadOnlyDatabase(name, vfs); }).GetCode(),
                  0x15F0002u);
    }
}

// An index over many rows is made in a local copy, and the session is cancelled once that is there.
TEST_F(VfsOverPlaceTest, WritersHearACancelWhileSqliteIsAtWork) {
    struct CancelledPlace : ArchivePlaceDelegate {
        using ArchivePlaceDelegate::ArchivePlaceDelegate;
        std::shared_ptr<Common::ri_file> OpenForRead(const String& name, uint32_t flags) override {
            // Property lookups pass until the first stream is opened for reading; from then on
            // each one throws Canceled.
            is_cancelled = true;
            return ArchivePlaceDelegate::OpenForRead(name, flags);
        }
        std::optional<String> FindStorageProperty(const String& name) override {
            if (is_cancelled) throw Error(Messages::Canceled);
            return ArchivePlaceDelegate::FindStorageProperty(name);
        }
        bool is_cancelled = false;
    };
    // So many rows keep SQLite busy long enough for the cancel to be noticed inside a statement.
    Store(GetRankMetaStreamName(1, 0),
          MakeDatabase("CREATE TABLE bunches AS WITH r(n) AS (SELECT 1 UNION ALL SELECT n + 1 "
                       "FROM r LIMIT 200000) SELECT n AS bunchId, 1 AS firstTime FROM r"));
    WriteChainList(*place_, u"SqliteRanked.chains", {1});
    for (const uint32_t mode : {MODE_APPEND, MODE_MODIFY}) {
        // Each mode gets a new CancelledPlace, whose flag starts as false again.
        const Error error = ThrownError(
            [&] { OpenSqliteRankedStorage(std::make_shared<CancelledPlace>(place_), mode, {}); });
        const Error stopped = Data::Sqlite::FindSqliteError(error);
        EXPECT_EQ(Data::Sqlite::GetSqliteResultCode(stopped), 9) << mode;  // SQLITE_INTERRUPT
        // The cancel must be found beneath the SQLite error itself, not just somewhere in the
        // outer error.
        EXPECT_TRUE(stopped.FindByCode(Messages::Canceled.code)) << mode;
    }
}

}  // namespace
}  // namespace VizOdiziv
