/*
 * Tests reading an archive that the matching writer has put into memory streams. WriteBackup adds
 * backups chain by chain, Open makes a new storage over the same streams, and List walks from the
 * root to an item of each backup. In between, tests delete, damage or replace streams, or use
 * OnCall to watch and break single calls. A deletion is planned in two steps: GroupByChain sorts
 * the times by chain, then KeepFullyCoveredChains keeps the chains that can go as a whole.
 */
#include "archive/storages/ranked/sqlite_ranked_storage_reader.h"

#include <gtest/gtest.h>

#include <thread>

#include "archive/storages/ranked/db/command.h"
#include "core/file/checked_operations.h"
#include "io/files/copy_file.h"
#include "support/memory_place.h"
#include "support/storage_session.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

class SqliteRankedStorageReaderTest : public testing::Test {
protected:
    // A backup with the folder "home", which refers to those of other backups, as the backup itself
    // may do. The next greater chain is begun.
    void WriteBackup(uint64_t chain, int64_t time, const BackupTimes& references = {},
                     const BackupTimes& references_of_backup = {}) {
        // The number isn't handed to the writer; a change of it only begins a new chain. So
        // callers must count 1, 2, 3 without gaps, or the stream names they look for won't fit.
        const uint32_t mode = chain_ != 0 && chain != chain_ ? MODE_APPEND_NEW : MODE_APPEND;
        chain_ = chain;
        // The time is stored once more as Size, by which List sees that an item comes from the
        // right backup.
        TreeItem home{.Uid = {u"home", 1, time},
                      .Properties = {{1, {{"Size", static_cast<uint64_t>(time)}}}},
                      .Rank = 1};
        const auto add_references = [](TreeItem& item, const BackupTimes& times) {
            for (const int64_t other : times)
                item.Children.push_back({.Uid = {u"Session/home", 1, other}, .IsReference = true});
        };
        add_references(home, references);
        TreeItem backup{.Uid = {kSessionItemName, kSessionItemType, time},
                        .Children = {std::move(home)},
                        .Rank = 258};
        add_references(backup, references_of_backup);
        StorageSession session(OpenMemoryPlace(streams, mode), mode, parameters);
        session.Write(backup);
        session.Commit();
    }

    ItemStorage Open() {
        return OpenSqliteRankedStorage(OpenMemoryPlace(streams, MODE_READ), MODE_READ, parameters);
    }

    // The times of the backups, each read from its own databases, too.
    std::vector<int64_t> List(const ItemStorage& storage) {
        std::vector<int64_t> times;
        const auto root = storage.Reader->OpenRoot(resolver);
        for (const auto backups = root->GetChildren(); backups->IsValid(); backups->MoveNext()) {
            const auto backup = backups->GetValue();
            times.push_back(backup->GetUid().BackupTime);
            const PropertyTree properties = ReadItemProperties(*backup->GetChild({u"home"}), 1);
            EXPECT_EQ(GetTreeProperty<uint64_t>(properties, "Size"), times.back());
        }
        return times;
    }

    String FindFile(const String& stream) {
        for (const String& name : streams->GetNames())
            if (name.find(stream) != name.npos) return name;
        ADD_FAILURE() << Common::Utf8FromUtf16(stream);
        return {};
    }

    const std::shared_ptr<MemoryStreams> streams = std::make_shared<MemoryStreams>();
    const std::shared_ptr<ItemByUidFinder> finder = std::make_shared<ItemByUidFinder>();
    const std::shared_ptr<LinkResolver> resolver = std::make_shared<LinkResolver>(finder);
    ArchiveOpenParameters parameters;

private:
    uint64_t chain_ = 0;  // the newest
};

TEST_F(SqliteRankedStorageReaderTest, ListsBackupsFromTheMainDatabaseAlone) {
    // Gives the chains 1, 1, 2, 2, 3, 3.
    for (const int64_t time : {1, 2, 3, 4, 5, 6}) WriteBackup((time + 1) / 2, time);
    const ItemStorage storage = Open();
    const auto root = storage.Reader->OpenRoot(resolver);
    std::set<std::string> opened;
    // Set once the root is open, it notes the first 14 characters, such as bunch_1_rank_0, of the
    // databases used from here on. That fits numbers of one digit.
    streams->OnCall = [&](const std::string& call) {
        if (const size_t begin = call.find("bunch_"); begin != call.npos)
            opened.insert(call.substr(begin, sizeof "bunch_1_rank_0" - 1));
    };
    int64_t time = 0;
    for (const auto backups = root->GetChildren(); backups->IsValid(); backups->MoveNext()) {
        const auto backup = backups->GetValue();
        EXPECT_EQ(backup->GetUid(), ItemUid(kSessionItemName, kSessionItemType, ++time));
        EXPECT_EQ(backup->GetRank(), 258);
        backup->GetPropertyRanks();
    }
    EXPECT_EQ(time, 6);
    // With the name alone the oldest backup is found, and type 0 stands for any type. The search
    // for 7 fails because no backup has that time.
    EXPECT_EQ(root->GetChild({kSessionItemName})->GetUid().BackupTime, 1);
    EXPECT_EQ(root->GetChild({u"Sessions"}), nullptr);
    EXPECT_EQ(root->GetChild({kSessionItemName, 0, 7}), nullptr);
    const auto backup = root->GetChild({kSessionItemName, 0, 4});
    // The newest chain's database of rank 0 lists all backups and is the only one that may have
    // been used so far; the others wait until items are asked for.
    opened.erase("bunch_3_rank_0");
    EXPECT_EQ(opened, std::set<std::string>());

    EXPECT_NE(backup->GetChild({u"home"}), nullptr);
    // Backup 4 lies in chain (4 + 1) / 2 = 2.
    EXPECT_TRUE(opened.contains("bunch_2_rank_1"));
    EXPECT_EQ(List(storage), std::vector<int64_t>({1, 2, 3, 4, 5, 6}));
}

// More bunches than stay open.
TEST_F(SqliteRankedStorageReaderTest, SeveralThreadsReadAtOnce) {
    for (const int64_t time : {1, 2, 3, 4, 5}) WriteBackup(time, time);
    const ItemStorage storage = Open();
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] {
            for (int round = 0; round < 3; ++round)
                EXPECT_EQ(List(storage), std::vector<int64_t>({1, 2, 3, 4, 5}));
        });
    for (std::thread& thread : threads) thread.join();
}

TEST_F(SqliteRankedStorageReaderTest, HidesWhatOthersDeleted) {
    for (const int64_t time : {1, 2, 3}) WriteBackup(time, time);
    // The newest database still lists backup 2, so the reader has to see for itself that this
    // chain is gone. GroupByChain leaves out time 2 as well.
    streams->DeleteStream(FindFile(u"bunch_2_rank_0"));
    streams->DeleteStream(FindFile(u"_gen"));
    const ItemStorage storage = Open();
    EXPECT_EQ(List(storage), std::vector<int64_t>({1, 3}));
    EXPECT_EQ(storage.Reader->GroupByChain({1, 2, 3}), DeletionPlan({{1, {1}}, {3, {3}}}));
}

TEST_F(SqliteRankedStorageReaderTest, OpensWhileTheNewestChainIsDeleted) {
    for (const int64_t time : {1, 2}) WriteBackup(time, time);
    streams->DeleteStream(FindFile(u"_gen"));  // goes before all others
    const String newest = FindFile(u"bunch_2_rank_0");
    const std::string bytes = streams->Load(newest);
    bool is_deleted = true;
    for (int moment = 0; is_deleted; ++moment) {
        SCOPED_TRACE(moment);
        is_deleted = false;
        // Deletes the stream when call number moment on it comes in: the first call in round 0,
        // the second in round 1. The loop ends with the round that has too few calls, so each
        // moment has been tried.
        streams->OnCall = [&, calls = 0](const std::string& call) mutable {
            if (call.find("bunch_2_rank_0") == call.npos || calls++ != moment) return;
            is_deleted = true;
            streams->DeleteStream(newest);
        };
        // Backup 2 may show up or not, depending on the moment; backup 1 must come first in either
        // case.
        EXPECT_EQ(List(Open()).front(), 1);
        streams->OnCall = nullptr;
        streams->Store(newest, bytes);
    }
}

TEST_F(SqliteRankedStorageReaderTest, ReadsTheFirstLayout) {
    for (const int64_t time : {1, 2}) WriteBackup(time, time);
    {
        const auto place = OpenMemoryPlace(streams, MODE_MODIFY);
        const auto database = place->OpenForWrite(u"metadata.sqlite", STREAM_OLD_FORMAT);
        // The database of the newest chain knows both backups, so its copy can serve as the single
        // main database of this layout. It has to be copied before its source is deleted.
        const auto source = place->OpenForRead(GetRankMetaStreamName(2, 0), STREAM_OLD_FORMAT);
        Common::ThrowIfError(CopyStream(*source, *database).Error);
        Common::CheckedFlush(*database);
        for (const uint64_t bunch : {1, 2}) place->Delete(GetRankMetaStreamName(bunch, 0));
        place->RemoveStorageProperty(kSqliteRankedChainsProperty);
        place->SetStorageProperty(kSqliteRankedMetaProperty, u"metadata.sqlite");
        place->Commit({}, true);
    }
    // After a deletion each bunch has to show that it is there.
    EXPECT_EQ(List(Open()), std::vector<int64_t>({1, 2}));
}

TEST_F(SqliteRankedStorageReaderTest, ChainsStayWhileOthersNeedThem) {
    // 5 needs 4 and 1, 4 needs 2, 3 is needed by nobody.
    WriteBackup(1, 10);
    WriteBackup(1, 11);
    WriteBackup(2, 20);
    // A reference to a backup's own time, here 30, must not keep its chain from being deleted.
    WriteBackup(3, 30, {20, 30});
    WriteBackup(4, 40, {}, {20});
    WriteBackup(5, 50, {11, 40, 50});
    // A chain can go if all its backups are deleted and no chain that stays needs it. With {20,
    // 30, 40}, 5 stays and needs 4, so 4 stays, and 4 needs 2, so 2 stays as well; only 3 goes.
    // With {10, 30}, chain 1 still has backup 11.
    const struct {
        const char* what;
        BackupTimes deleted;
        std::set<uint64_t> chains;
    } cases[] = {
        {"needed by nobody", {30}, {3}},
        {"a part of a chain", {10, 30}, {3}},
        {"needed by another one", {10, 11}, {}},
        {"needed by one that is needed", {20, 30, 40}, {3}},
        {"with all that need them", {10, 11, 20, 30, 40, 50}, {1, 2, 3, 4, 5}},
        {"the newest", {50}, {5}},
    };
    const auto keep = [&](const BackupTimes& deleted) {
        std::set<uint64_t> chains;
        const auto reader = Open().Reader;
        for (const auto& [chain, times] :
             reader->KeepFullyCoveredChains(reader->GroupByChain(deleted)))
            chains.insert(chain);
        return chains;
    };
    for (const auto& c : cases) EXPECT_EQ(keep(c.deleted), c.chains) << c.what;

    // Each database of a protected archive costs the derivation of a key.
    streams->OnCall = [](const std::string& call) {
        EXPECT_EQ(call.find("rank_2"), call.npos) << "there are no items";
    };
    EXPECT_EQ(keep({30}), std::set<uint64_t>{3});

    // What can't be read just now may need them; what is damaged never will.
    const String database = FindFile(u"bunch_5_rank_1");
    streams->OnCall = [&](const std::string& call) {
        if (call.find("bunch_5_rank_1") != call.npos) throw Error(0x40003);
    };
    // Chain 5 holds the reference to chain 1. While its database can't be read, the question is
    // open, so the error comes through and no chain is given out for deletion.
    EXPECT_TRUE(ThrownError([&] { keep({10, 11}); }).FindByCode(0x40003));
    streams->OnCall = nullptr;
    const std::string whole = streams->Load(database);
    // Cut short, with a wrong first byte, and overwritten from end to end: in each case the needs
    // of chain 5 no longer count, so chain 1 may go.
    for (const std::string& damaged :
         {whole.substr(0, 1000), "x" + whole.substr(1), std::string(whole.size(), 'x')}) {
        streams->Store(database, damaged);
        EXPECT_EQ(keep({10, 11}), std::set<uint64_t>{1});
    }
    streams->DeleteStream(database);
    EXPECT_EQ(keep({10, 11}), std::set<uint64_t>{1});
}

TEST_F(SqliteRankedStorageReaderTest, ItemsOfAProtectedArchiveNeedItsPassword) {
    parameters.WriteOptions.emplace().ArchiveProtection = {true, u"secret", 1};
    WriteBackup(1, 1);
    parameters.ReadOptions.emplace().Password = u"secret";
    EXPECT_EQ(List(Open()), std::vector<int64_t>{1});

    // Finding the backup takes no password; the first look at its items does.
    parameters.ReadOptions.reset();
    const auto root = Open().Reader->OpenRoot(resolver);
    const auto backup = root->GetChild({kSessionItemName});
    EXPECT_TRUE(ThrownError([&] { backup->GetChild({u"home"}); }).FindByCode(0x15E001F));
}

TEST_F(SqliteRankedStorageReaderTest, ThereMayBeNoStorage) {
    const auto place = OpenMemoryPlace(streams, MODE_APPEND);
    const auto has_reader = [&] {
        const ItemStorage storage = OpenSqliteRankedStorage(place, MODE_FLAG_NEW_FORMAT, {});
        EXPECT_EQ(storage.Name, u"SqliteRanked");
        EXPECT_EQ(storage.Writer, nullptr);
        return storage.Reader != nullptr;
    };
    EXPECT_FALSE(has_reader());
    // Names a stream that isn't there, which counts as no storage and not as an error.
    place->SetStorageProperty(u"SqliteRanked.meta", u"lost");
    EXPECT_FALSE(has_reader());
    place->RemoveStorageProperty(u"SqliteRanked.meta");
    place->SetStorageProperty(u"SqliteRanked.version", u"3");
    EXPECT_FALSE(has_reader());
    EXPECT_EQ(OpenSqliteRankedStorage(place, MODE_APPEND, {}).Writer, nullptr);

    // SQLite would take this for a local file.
    const String uri = u"file:%2Fetc%2Fpasswd?vfs=unix";
    // A stream of this name exists, so it can't be refused for being missing. The name itself has
    // to be, before SQLite reads it as a URI, decodes %2F to a slash and opens a file outside the
    // archive.
    Common::CheckedFlush(*place->OpenForWrite(uri, STREAM_OLD_FORMAT));
    place->SetStorageProperty(u"SqliteRanked.meta", uri);
    EXPECT_TRUE(ThrownError(has_reader).FindByCode(0x4001F));
}

TEST_F(SqliteRankedStorageReaderTest, TheMainDatabaseTellsVersionAndPropertyNames) {
    const auto main = Data::OpenReadWriteDatabase(u":memory:");
    // The version depends on which tables are there: none gives no version, attributes alone gives
    // 2. Once archiveProperties exists, only its row counts, so while it is empty there is no
    // version again.
    EXPECT_EQ(ReadArchiveVersion(main), std::nullopt);
    main.ExecuteStatement("CREATE TABLE {0}.attributes (name)");
    EXPECT_EQ(ReadArchiveVersion(main), 2);
    PropertyNameEncoder encoder;
    // Without the table propertyEncoding this must pass without an error.
    FillPropertyNameEncoding(main, encoder);

    main.ExecuteStatement("CREATE TABLE {0}.archiveProperties (name, value)");
    EXPECT_EQ(ReadArchiveVersion(main), std::nullopt);
    main.ExecuteStatement("INSERT INTO {0}.archiveProperties VALUES ('ArchiveVersion', 5)");
    EXPECT_EQ(ReadArchiveVersion(main), 5);

    main.ExecuteStatement("CREATE TABLE {0}.propertyEncoding (id, name)");
    main.ExecuteStatement("INSERT INTO {0}.propertyEncoding VALUES (7, 'Size'), (70000, 'Name')");
    // Ids have two bytes and end at 65535, so 70000 makes the call throw. The row with 7, read
    // before it, stays in the encoder.
    const Error error = ThrownError([&] { FillPropertyNameEncoding(main, encoder); });
    EXPECT_EQ(error.GetMessage(),
              u"Value 70000 is out of range. Source type size: 4; Target type size: 2.");
    EXPECT_EQ(encoder.GetPropertyName(7), "Size");
}

}  // namespace
}  // namespace VizOdiziv
