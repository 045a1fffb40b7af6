/*
 * Checks the reader for incremental storages against archives that the tests write themselves into
 * streams in memory. IncrementalArchiveWriter lays out chains of backups, Open reads the same
 * streams back, and Describe turns the whole tree of items into text, which is compared with the
 * description of what was written. The streams, the item finder and the resolver live in the
 * fixture, so a test can change or delete streams between two openings. The last tests damage the
 * written data and expect an error, or just the backups that are still readable.
 */
#include "archive/storages/incremental/incremental_storage.h"

#include <gtest/gtest.h>

#include <thread>

#include "archive/items/archive_session_info.h"
#include "archive/items/property_name_encoder.h"
#include "core/file/messages.h"
#include "support/storage_session.h"
#include "support/thrown_error.h"
#include "written_archive.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

// With a small file below the backup, one in a folder, and one of an older backup.
TreeItem MakeTree(int64_t time, int64_t referenced = 0) {
    // The folder gets a copy of the children before it is itself added, so it holds the small file
    // but not itself. A time of 0 for the older backup means that there is no reference.
    TreeItem backup = MakeBackup(time);
    backup.Rank = 258;
    backup.Children.push_back({.Uid = {u"folder", 1, time}, .Children = backup.Children});
    if (referenced)
        backup.Children.push_back({.Uid = {u"Session/folder", 1, referenced}, .IsReference = true});
    return backup;
}

class IncrementalStorageTest : public testing::Test {
protected:
    void Write(const IncrementalFormat& format, const std::vector<IncrementalChain>& chains) {
        Write(IncrementalArchiveWriter(format), chains);
    }
    // Opens the same streams for each call. Tests that call it repeatedly reuse the chain numbers,
    // and then read what was written last.
    void Write(IncrementalArchiveWriter writer, const std::vector<IncrementalChain>& chains) {
        const auto place = OpenMemoryPlace(streams, MODE_APPEND);
        writer.Write(*place, chains);
        CommitBackup(*place);
    }

    // The name is expected even if no reader comes back, as for an archive whose only chain is cut
    // off. Reading gives no writer.
    std::shared_ptr<ItemStorageReader> Open(const String& password = {}) {
        ArchiveOpenParameters parameters;
        parameters.ReadOptions.emplace().Password = password;
        const ItemStorage storage =
            OpenIncrementalStorage(OpenMemoryPlace(streams, MODE_READ), MODE_READ, parameters);
        EXPECT_EQ(storage.Name, u"Incremental");
        EXPECT_EQ(storage.Writer, nullptr);
        return storage.Reader;
    }

    // All that the storages show. The resolver stays.
    std::string Describe(const std::vector<std::shared_ptr<ItemStorageReader>>& storages) {
        // The finder is shared by all resolvers of a test, so items of an earlier opening have to
        // go before new ones are entered.
        finder->Clear();
        resolver = CreateSessionLinkResolver(storages, finder);
        return DescribeItem(*resolver->GetRoot());
    }

    // Takes the first name that contains the given text. If there is none the test fails but goes
    // on with an empty name.
    String FindFile(const String& stream) {
        for (const String& name : streams->GetNames())
            if (name.find(stream) != name.npos) return name;
        ADD_FAILURE() << Common::Utf8FromUtf16(stream);
        return {};
    }

    const std::shared_ptr<MemoryStreams> streams = std::make_shared<MemoryStreams>();
    const std::shared_ptr<ItemByUidFinder> finder = std::make_shared<ItemByUidFinder>();
    std::shared_ptr<LinkResolver> resolver;
};

// Backup 11 refers to a folder of 10 in its own chain, and 20 to one of 11 in another chain, so
// references within and across chains are covered.
const std::vector<IncrementalChain> kChains{{3, {MakeTree(10), MakeTree(11, 10)}},
                                            {4, {MakeTree(20, 11)}}};

TEST_F(IncrementalStorageTest, ReadsArchivesOfAllVersions) {
    // The first two formats are written without an ArchiveVersion, and the reader has to report 2
    // for them.
    const struct {
        IncrementalFormat format;
        uint32_t archive_version;
    } cases[] = {
        {{.Format = 1, .MetaVersion = 1, .ItemVersion = 1, .StringFlags = 0}, 2},
        {{.Format = 2, .MetaVersion = 2, .ItemVersion = 0}, 2},
        {{.StringFlags = 0, .ArchiveVersion = 3}, 3},
        {{.ArchiveVersion = 5}, 5},
    };
    for (const auto& c : cases) {
        Write(c.format, kChains);
        const auto reader = Open();
        EXPECT_EQ(Describe({reader}),
                  DescribeBackups({MakeTree(10), MakeTree(11, 10), MakeTree(20, 11)}));
        // Needs the resolver that Describe has just set, so the order of these two checks matters.
        EXPECT_EQ(reader->GetArchiveVersion(resolver), c.archive_version);
    }
    Write({.ItemVersion = 3}, kChains);
    EXPECT_EQ(
        ThrownError([&] { Describe({Open()}); }).GetMessage(),
        u"Data format of version 3 is not supported. The most recent supported version is 2.");
}

TEST_F(IncrementalStorageTest, FindsItemsByNameAndTime) {
    TreeItem backup = MakeTree(11, 10);
    // These two items have the time 7 although the backup is of 11. The second "folder" stands
    // beside the backup's own and the one referenced from 10, so three children share a name and
    // differ in time.
    backup.Children.push_back({.Uid = {u"old", 1, 7}, .Children = {{.Uid = {u"file", 1, 7}}}});
    backup.Children.push_back({.Uid = {u"folder", 1, 7}, .Rank = 2});
    Write({}, {{1, {MakeTree(10), backup}}});
    Describe({Open()});
    const auto root = resolver->GetRoot();
    // A time of 0 matches any and gives the first backup. Names are compared with their case.
    EXPECT_EQ(root->GetChild({kSessionItemName})->GetUid(), SessionUid(10));
    EXPECT_EQ(root->GetChild({u"session"}), nullptr);
    EXPECT_EQ(root->GetChild({kSessionItemName, 0, 12}), nullptr);

    // Items that were taken over from an earlier backup show the time of this one.
    const auto item = root->GetChild({kSessionItemName, 0, 11});
    // Lookup goes by the stored time 7 while the item shows 11, so the time that is shown doesn't
    // find it.
    EXPECT_EQ(item->GetChild({u"old", 0, 7})->GetUid(), ItemUid(u"old", 1, 11));
    EXPECT_EQ(item->GetChild({u"old"})->GetChild({u"file"})->GetUid(), ItemUid(u"file", 1, 11));
    EXPECT_EQ(item->GetChild({u"old", 0, 11}), nullptr);

    const struct {
        int64_t time;
        bool is_found;
        uint32_t rank;
        bool is_reference;
    } cases[] = {
        {0, true, 0, false}, {7, true, 2, false}, {10, true, 0, true}, {9, false, 0, false}};
    // Time 0 gives the backup's own folder of rank 0, 7 the one of rank 2 and 10 the reference,
    // which alone has computed properties. There is no folder of time 9.
    for (const auto& c : cases) {
        const auto child = item->GetChild({u"folder", 0, c.time});
        ASSERT_EQ(child != nullptr, c.is_found) << c.time;
        if (!child) continue;
        EXPECT_EQ(child->GetRank(), c.rank) << c.time;
        EXPECT_EQ(child->HasProperties(kComputedPropertiesRank), c.is_reference) << c.time;
    }

    EXPECT_EQ(item->GetPropertyRanks(), std::vector<uint32_t>({0, 1, kComputedPropertiesRank}));
    // A rank that the item doesn't have is an error both for blobs and for properties, with a code
    // of its own for each.
    EXPECT_EQ(ThrownError([&] { item->ReadBlob(5); }).GetCode(), 0x15E001D);
    EXPECT_EQ(ThrownError([&] { ReadItemProperties(*item, 5); }).GetCode(), 0x15E001C);
}

TEST_F(IncrementalStorageTest, BackupsHaveTheirSizeWithThatInTheBunch) {
    const Common::Guid id{1};
    const auto place = OpenMemoryPlace(streams, MODE_APPEND);
    std::vector<TreeItem> backups{MakeTree(10), MakeTree(11)};
    ArchiveSessionInfo first_version;
    first_version.ArchiveVersion = 1;
    // Both backups carry the id that is committed below, which connects them with their entry in
    // the archive. Only the first keeps a session info, of version 1.
    const PropertyTree properties{{"SessionId", id},
                                  {"ArchiveSessionInfo", EncodeArchiveSessionInfo(first_version)}};
    for (TreeItem& backup : backups) backup.Properties[258] = properties;
    backups[1].Properties[258].erase("ArchiveSessionInfo");
    IncrementalArchiveWriter({}).Write(*place, {{1, backups}});
    // The fixture's Write can't be used here, because the sizes of the streams are needed before
    // the place is committed and closed.
    const uint64_t bunch_size =
        place->GetSize(u"bunch_1_incr_meta") + place->GetSize(u"bunch_1_incr_blob");
    place->Commit(id, true);
    place->Close();

    Describe({Open()});
    const auto read = [&](int64_t time, const char* name) {
        const auto backup = resolver->GetRoot()->GetChild({kSessionItemName, 0, time});
        return GetTreeProperty<uint64_t>(ReadItemProperties(*backup, kComputedPropertiesRank),
                                         name);
    };
    EXPECT_GT(read(10, "BackupMetaSize"), 0);
    // Backup 10 counts the streams of the whole bunch on top of its metadata. Backup 11, which has
    // no session info, gets a sum that doesn't depend on the bunch.
    EXPECT_EQ(read(10, "BackupSize"), read(10, "BackupMetaSize") + bunch_size - 5);
    EXPECT_EQ(read(11, "BackupSize"), read(11, "BackupMetaSize") + 1000);
    EXPECT_EQ(read(11, "Chain"), 1);
}

TEST_F(IncrementalStorageTest, HidesWhatOthersDeleted) {
    Write({}, {{3, {MakeTree(10), MakeTree(11)}}, {4, {MakeTree(20)}}, {6, {MakeTree(30)}}});
    const BackupTimes asked{10, 20, 30, 40};
    // Backup 11 was not asked for and 40 doesn't exist, so neither is in the plan.
    EXPECT_EQ(Open()->GroupByChain(asked), DeletionPlan({{3, {10}}, {4, {20}}, {6, {30}}}));
    for (const String& name : streams->GetNames())
        if (name.find(u"bunch_4") != name.npos || name.find(u"_gen") != name.npos)
            streams->DeleteStream(name);
    const auto reader = Open();
    EXPECT_EQ(Describe({reader}), DescribeBackups({MakeTree(10), MakeTree(11), MakeTree(30)}));
    EXPECT_EQ(resolver->GetRoot()->GetChild({kSessionItemName, 0, 20}), nullptr);
    // The plan covers chain 6 completely and chain 3 only in part, yet neither may be kept as a
    // chain to delete.
    const DeletionPlan plan = reader->GroupByChain(asked);
    EXPECT_EQ(plan, DeletionPlan({{3, {10}}, {6, {30}}}));
    EXPECT_EQ(reader->KeepFullyCoveredChains(plan), DeletionPlan()) << "nobody can delete them";
}

TEST_F(IncrementalStorageTest, SeveralThreadsReadAtOnce) {
    Write({.Password = u"secret"}, kChains);
    // Made directly and not through Describe, so that no item has been described before the
    // threads start. They share one root, resolver and finder, and the password adds decryption to
    // what runs at once.
    resolver = CreateSessionLinkResolver({Open(u"secret")}, finder);
    const auto root = resolver->GetRoot();
    const std::string expected =
        DescribeBackups({MakeTree(10), MakeTree(11, 10), MakeTree(20, 11)});
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back([&] { EXPECT_EQ(DescribeItem(*root), expected); });
    // The threads use the root and the expected text by reference, so they have to end before
    // these locals do.
    for (std::thread& thread : threads) thread.join();
}

TEST_F(IncrementalStorageTest, MakesDoWithAnOlderChain) {
    Write({}, kChains);
    const String file = FindFile(u"bunch_4_incr_meta");
    const std::string bytes = streams->Load(file);
    streams->Store(file, bytes + std::string(5000, '\0'));  // as recovery tools leave it
    EXPECT_EQ(Describe({Open()}),
              DescribeBackups({MakeTree(10), MakeTree(11, 10), MakeTree(20, 11)}));

    const std::string older = DescribeBackups(std::vector{MakeTree(10), MakeTree(11, 10)});
    std::string damaged = bytes;
    // One changed bit is enough to give up chain 4. The reader then shows chain 3 alone and
    // reports no error.
    damaged[10] ^= 1;
    streams->Store(file, damaged);
    EXPECT_EQ(Describe({Open()}), older);

    IncrementalArchiveWriter writer({});
    // The exchange returns false for the first chain and true from then on, so chain 3 stays whole
    // and only chain 4 is damaged. The change is made before the checksum is computed, so the
    // checksum can't reveal it.
    writer.ChangeMeta = [is_last = false](const std::string& meta) mutable {
        return std::exchange(is_last, true) ? meta + "damage with the right checksum" : meta;
    };
    Write(writer, kChains);
    EXPECT_EQ(Describe({Open()}), older);
}

TEST_F(IncrementalStorageTest, DeniedAccessStopsReadersOnly) {
    Write({}, kChains);
    const Error denied(Messages::FileAccessDenied);
    streams->OnCall = [&](const std::string& call) {
        // Only opening a stream of chain 4 fails. Other calls, such as listing the names, still
        // work, so the chain is known to exist.
        if (call.starts_with("OpenStream ") && call.find("bunch_4") != call.npos) throw denied;
    };
    const auto open = [&](uint32_t mode) {
        return OpenIncrementalStorage(OpenMemoryPlace(streams, mode), mode, {}).Reader;
    };
    // A reader must not take denied access for a damaged chain and silently show less. The error
    // may be wrapped in others, hence the search by code. Modes that write go on with the older
    // chain.
    EXPECT_TRUE(ThrownError([&] { open(MODE_READ); }).FindByCode(denied.GetCode()));
    for (const uint32_t mode : {MODE_APPEND, MODE_APPEND_NEW, MODE_MODIFY})
        EXPECT_EQ(Describe({open(mode)}),
                  DescribeBackups(std::vector{MakeTree(10), MakeTree(11, 10)}));
}

TEST_F(IncrementalStorageTest, FindsTheChainsOfBackupsAfterAClockWentBack) {
    // The spans 10 to 40, 20 to 50 and 30 to 60 overlap. Time 25 lies in the first two, but only
    // chain 2 holds it, so the span alone doesn't tell the chain.
    const std::vector<IncrementalChain> chains{{1, {MakeTree(10), MakeTree(40)}},
                                               {2, {MakeTree(20), MakeTree(25), MakeTree(50)}},
                                               {3, {MakeTree(30), MakeTree(60)}}};
    Write({}, chains);
    // Chain numbers start at 1 here, so 0 leaves out none.
    const auto describe_without = [&](uint64_t deleted) {
        std::vector<TreeItem> backups;
        for (const IncrementalChain& chain : chains)
            if (chain.Number != deleted)
                backups.insert(backups.end(), chain.Backups.begin(), chain.Backups.end());
        return DescribeBackups(backups);
    };
    EXPECT_EQ(Describe({Open()}), describe_without(0));
    streams->DeleteStream(FindFile(u"_gen"));  // files may be missing
    for (const uint64_t deleted : {1, 2, 3}) {
        const String file = FindFile(GetBunchStreamName(deleted, u"incr_meta"));
        const std::string bytes = streams->Load(file);
        streams->DeleteStream(file);
        EXPECT_EQ(Describe({Open()}), describe_without(deleted)) << deleted;
        // Puts the stream back, so that each round lacks only one chain.
        streams->Store(file, bytes);
    }
}

TEST_F(IncrementalStorageTest, EncryptedItemsNeedThePassword) {
    Write({.Password = u"secret"}, kChains);
    EXPECT_EQ(Describe({Open(u"secret")}),
              DescribeBackups({MakeTree(10), MakeTree(11, 10), MakeTree(20, 11)}));
    EXPECT_TRUE(ThrownError([&] { Describe({Open(u"other")}); }));

    // Without a password the reader fails only at the items below: Describe sets the resolver
    // before it reads them, so the backup and its own properties can still be read from it
    // afterwards.
    EXPECT_EQ(ThrownError([&] { Describe({Open()}); }).GetCode(), 0x15E001F);
    const auto backup = resolver->GetRoot()->GetChild({kSessionItemName});
    EXPECT_EQ(backup->GetUid(), SessionUid(10));
    EXPECT_EQ(ReadItemProperties(*backup, 0), MakeTree(10).Properties[0]);
}

// What "SqliteRanked" stores can only be read with its own numbers.
TEST_F(IncrementalStorageTest, NumbersOfPropertyNamesGiveWayToThoseOfOtherStorages) {
    // A name's position is its number. The empty name leaves 1 unused, and asking for it is an
    // error.
    Write({.PropertyNames = {"a", "", "TotalSize"}}, {{1, {MakeTree(10)}}});
    Describe({Open()});
    const auto encoder = resolver->GetPropertyNameEncoder();
    EXPECT_EQ(encoder->GetPropertyName(0), "a");
    EXPECT_EQ(encoder->GetPropertyName(2), "TotalSize");
    EXPECT_TRUE(ThrownError([&] { encoder->GetPropertyName(1); }));

    StorageSession session(OpenMemoryPlace(streams, MODE_APPEND), MODE_APPEND);
    session.Write(MakeBackup(20));
    session.Commit();
    const auto ranked = OpenSqliteRankedStorage(OpenMemoryPlace(streams, MODE_READ), MODE_READ, {});
    // Both storages lie in the same streams. Together they must show both backups with the right
    // property names, though each was written with its own numbering.
    EXPECT_EQ(Describe({Open(), ranked.Reader}),
              DescribeBackups(std::vector{MakeTree(10), MakeBackup(20)}));
}

TEST_F(IncrementalStorageTest, ThereMayBeNoStorage) {
    const auto place = OpenMemoryPlace(streams, MODE_APPEND);
    const auto has_reader = [&] {
        return OpenIncrementalStorage(place, MODE_READ, {}).Reader != nullptr;
    };
    EXPECT_FALSE(has_reader());
    // A list that names chain 1 is not enough, as no data of that chain has been written. An
    // unsupported storage version likewise gives no reader instead of an error.
    WriteChainList(*place, u"Incremental.chains", {1});
    EXPECT_FALSE(has_reader());
    IncrementalArchiveWriter({}).Write(*place, kChains);
    EXPECT_TRUE(has_reader());
    place->SetStorageProperty(u"Incremental.version", u"2");
    EXPECT_FALSE(has_reader());
}

// ---- Damaged archives

TEST_F(IncrementalStorageTest, NoItemIsBelowItself) {
    const TreeItem loop{.Uid = {u"loop", 1, 10}};
    Write({}, {{1, {{.Uid = SessionUid(10), .Children = {loop}}}}});
    // Describing an item goes down through its children, so an item found below itself would never
    // let it end. The reader has to raise an error instead.
    EXPECT_EQ(ThrownError([&] { Describe({Open()}); }).GetCode(), 0x4000D);
}

TEST_F(IncrementalStorageTest, BackupsOutsideAllBunchesAreAnError) {
    // The bunch is said to hold what lies between its first and its last backup.
    Write({}, {{1, {MakeTree(10), MakeTree(15), MakeTree(12)}}});
    EXPECT_EQ(ThrownError([&] { Describe({Open()}); }).GetCode(), 0x1650015);
}

TEST_F(IncrementalStorageTest, DamagedRecordsAreErrorsAtWorst) {
    // Starts at 1 only to enter the loop. The first round sets the real length, and from then on
    // each fifth byte is tried.
    size_t size = 1;
    for (size_t position = 0; position < size; position += 5) {
        IncrementalArchiveWriter writer({});
        writer.ChangeMeta = [&](std::string meta) {
            size = meta.size();
            return meta.substr(0, position);
        };
        Write(writer, {{1, {MakeTree(10)}}});
        // The only chain is cut short, so there is no older one to fall back on and no reader at
        // all.
        EXPECT_EQ(Open(), nullptr) << "cut at " << position;

        // A new writer, so that the cut from above doesn't apply as well. Here the length stays
        // and a single byte is inverted.
        writer = IncrementalArchiveWriter({});
        writer.ChangeMeta = [&](std::string meta) {
            meta[position] ^= 0xFF;
            return meta;
        };
        Write(writer, {{1, {MakeTree(10)}}});
        if (const auto reader = Open())  // names and values have no checksum
            ThrownError([&] { Describe({reader}); });
    }
}

}  // namespace
}  // namespace VizOdiziv
