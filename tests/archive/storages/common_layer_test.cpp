/*
 * Checks the layer that WrapInCommonLayer puts around a storage, using an in-memory ItemTree as
 * the stored data. The reading tests open the wrapped root and compare which backups, properties
 * and ranks come through. The writing tests use fakes that append a line for what reaches them to
 * one shared log, so the expected lists also fix the order between registering a dependency and
 * writing an item. The fixture builds a new wrapped writer from its current fields on each Open,
 * so a test sets the fields first. Between the two groups, the wrapper that adds a backup's
 * position and size is tested by itself.
 */
#include "archive/storages/common_layer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "archive/items/archive_session_info.h"
#include "archive/items/messages.h"
#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/reference_properties.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/places/archive_place.h"
#include "archive/places/messages.h"
#include "archive/storages/messages.h"
#include "support/chained_storage.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Guid;
using testing::ElementsAre;
using testing::IsEmpty;

// The defaults describe an ordinary backup. Tests pass true to get blob property ranks converted,
// and version 1 to have a backup looked up by BackupId.
std::vector<uint8_t> EncodeInfo(bool flag = false, uint32_t version = 8) {
    ArchiveSessionInfo info;
    info.Flag = flag;
    info.ArchiveVersion = version;
    return EncodeArchiveSessionInfo(info);
}

// The properties go to rank 0, where the layer looks for ItemDirtyState, TotalSize and
// ArchiveSessionInfo. An empty tree therefore makes a failed backup.
TreeItem MakeSession(int64_t time, PropertyTree properties) {
    return {.Uid = {kSessionItemName, kSessionItemType, time},
            .Properties = {{0, std::move(properties)}}};
}

// Says of which version the archive is.
struct VersionedReader final : ItemStorageReaderDelegate {
    VersionedReader(std::shared_ptr<ItemStorageReader> reader, std::optional<uint32_t> version)
        : ItemStorageReaderDelegate(std::move(reader)), version_(version) {}
    // Answers in place of the wrapped reader, so a test chooses the version without storing it. An
    // empty value stands for a storage that states none.
    std::optional<uint32_t> GetArchiveVersion(const std::shared_ptr<LinkResolver>&) override {
        return version_;
    }

    const std::optional<uint32_t> version_;
};

// Opens for reading only, with no writer, no session id and no accessor for backups. The storage
// is a local, so the returned root has to keep alive whatever it still reads from.
std::shared_ptr<ItemReader> OpenRoot(TreeItem root, const ArchiveOpenParameters& parameters = {},
                                     bool tracks_dirty_state = false,
                                     std::optional<uint32_t> version = {}) {
    ItemStorage storage;
    storage.Reader =
        std::make_shared<VersionedReader>(std::make_shared<ItemTree>(std::move(root)), version);
    storage.Properties.TracksDirtyState = tracks_dirty_state;
    return WrapInCommonLayer(storage, {}, MODE_READ, parameters, nullptr).Reader->OpenRoot(nullptr);
}

// Finds them by their times too.
std::vector<int64_t> GetBackupTimes(const ItemReader& root) {
    // Looks each listed backup up again with type 0 and its time, so that listing and lookup can't
    // disagree on what is visible. The times come back in the order of listing.
    std::vector<int64_t> times;
    for (const auto children = root.GetChildren(); children->IsValid(); children->MoveNext()) {
        times.push_back(children->GetValue()->GetUid().BackupTime);
        EXPECT_TRUE(root.GetChild({kSessionItemName, 0, times.back()}));
    }
    return times;
}

TEST(CommonStorageReader, ShowsFailedBackupsOnDemand) {
    const PropertyTree sound{{"TotalSize", uint64_t{5}}, {"ArchiveSessionInfo", EncodeInfo()}};
    PropertyTree dirty = sound, unfinished = sound, without_info = sound, damaged = sound;
    dirty["ItemDirtyState"] = true;
    // A string where a bool belongs. The layer can't judge this backup, so it stays visible under
    // each mask, but its properties read as empty.
    damaged["ItemDirtyState"] = u"?";
    unfinished.erase("TotalSize");
    without_info.erase("ArchiveSessionInfo");
    // Backup 5 has no properties at all, so it lacks both TotalSize and the session info. It takes
    // both flags to show it, while 2 and 3 need only FAILED_DIRTY and 4 only FAILED_WITHOUT_INFO.
    const TreeItem root{.Children = {MakeSession(1, sound),
                                     MakeSession(2, dirty),
                                     MakeSession(3, unfinished),
                                     MakeSession(4, without_info),
                                     {.Uid = {kSessionItemName, kSessionItemType, 5}},
                                     MakeSession(6, damaged)}};
    const struct {
        std::optional<uint32_t> mask;
        std::vector<int64_t> visible;
    } cases[] = {
        {{}, {1, 6}},
        {0, {1, 6}},
        {FAILED_DIRTY, {1, 2, 3, 6}},
        {FAILED_WITHOUT_INFO, {1, 4, 6}},
        {FAILED_DIRTY | FAILED_WITHOUT_INFO, {1, 2, 3, 4, 5, 6}},
    };
    for (const auto& c : cases) {
        ArchiveOpenParameters parameters;
        // Without a mask ReadOptions stays unset, which has to act like a mask of 0.
        if (c.mask) parameters.ReadOptions.emplace().ShownFailedBackups = *c.mask;
        const auto reader = OpenRoot(root, parameters, true);
        EXPECT_EQ(GetBackupTimes(*reader), c.visible);
        // The lists hold 2, 2, 4, 3 and 6 times, and just those with more than three contain
        // backup 2. A hidden backup must not be reachable by its time either.
        EXPECT_EQ(reader->GetChild({kSessionItemName, 0, 2}) != nullptr, c.visible.size() > 3);
        // Nobody who lists them with their properties stops at a damaged one.
        const auto listed = reader->GetChild({kSessionItemName, 0, 6});
        EXPECT_THAT(GatherItemPropertiesByRank(*listed, std::set<uint32_t>{0}), IsEmpty());
    }

    // A storage that can't tell shows all of them, as sound ones.
    const auto reader = OpenRoot(root);
    // Tracking is off here, so the same tree shows all six backups, the failed ones included.
    EXPECT_EQ(GetBackupTimes(*reader), (std::vector<int64_t>{1, 2, 3, 4, 5, 6}));
    // Backup 2 is stored as dirty and the others store no such property, yet all of them read as
    // false. Backups 5 and 6 are left out, having no properties or a damaged one.
    for (const int64_t time : {1, 2, 3, 4}) {
        const auto properties =
            ReadItemProperties(*reader->GetChild({kSessionItemName, 0, time}), 0);
        EXPECT_EQ(properties.at("ItemDirtyState"), PropertyValueType(false));
    }
}

TEST(CommonStorageReader, HidesWhatIsDirtyInSoundBackups) {
    const PropertyTree sound{{"TotalSize", uint64_t{5}}, {"ArchiveSessionInfo", EncodeInfo()}};
    TreeItem session = MakeSession(1, sound);
    // An explicit flag decides by itself: false shows "clean" although it has no TotalSize, and
    // true hides "dirty". Without the flag, "sized" is shown for its TotalSize and session info
    // and is marked as recovered, while the bare "dirty" inside "clean" is hidden.
    session.Children = {
        {.Uid = {u"clean"},
         .Properties = {{0, {{"ItemDirtyState", false}}}},
         .Children = {{.Uid = {u"dirty"}}, {.Uid = {u"sized"}, .Properties = {{0, sound}}}}},
        {.Uid = {u"dirty"}, .Properties = {{0, {{"ItemDirtyState", true}}}}}};
    const auto item = OpenRoot({.Children = {session}}, {}, true)->GetChild({kSessionItemName});
    // Hiding applies at each level, not just to backups: this one is a child of the session.
    EXPECT_FALSE(item->GetChild({u"dirty"}));
    const auto clean = item->GetChild({u"clean"});
    EXPECT_FALSE(ReadItemProperties(*clean, 0).contains("ItemRecovered"));
    // The hidden "dirty" is stored before "sized", so the iterator has to skip it already when it
    // is created and not only in MoveNext.
    const auto children = clean->GetChildren();
    EXPECT_EQ(children->GetValue()->GetUid().FullPath, u"sized");
    EXPECT_TRUE(ReadItemProperties(*children->GetValue(), 0).contains("ItemRecovered"));
    children->MoveNext();
    EXPECT_FALSE(children->IsValid());
}

TEST(CommonStorageReader, CompletesIds) {
    const auto info = EncodeInfo();
    const Guid id{1}, other{2};
    // A stored SessionId wins, then a BackupId that isn't null, and otherwise an id is built from
    // the time and TotalSize. The time 0x0123456789ABCDEF gives 89ABCDEF, 4567 and 0123, and a
    // TotalSize of 5 gives the 05 that follows, or 00 when there is no TotalSize. Without session
    // info nothing is completed.
    const struct {
        PropertyTree stored;
        std::string session_id, backup_id;
    } cases[] = {
        {{{"ArchiveSessionInfo", info}, {"TotalSize", uint64_t{5}}},
         "89ABCDEF-4567-0123-0500-000000000000",
         ""},
        {{{"ArchiveSessionInfo", info}, {"BackupId", Guid()}},
         "89ABCDEF-4567-0123-0000-000000000000",
         ""},
        {{{"ArchiveSessionInfo", info}, {"BackupId", id}}, id.ToString(), id.ToString()},
        {{{"ArchiveSessionInfo", info}, {"BackupId", id}, {"SessionId", other}},
         other.ToString(),
         id.ToString()},
        {{{"BackupId", id}}, "", ""},  // it failed
    };
    for (const auto& c : cases) {
        TreeItem session = MakeSession(0x0123456789ABCDEF, c.stored);
        // The layer adds BackupId at this rank, so the stored session gets an empty set of it to
        // be filled.
        session.Properties[kComputedPropertiesRank] = {};
        // Tracking is off, so the cases without TotalSize or session info are not hidden and can
        // be read.
        const auto item = OpenRoot({.Children = {session}})->GetChild({kSessionItemName});
        // The ids are expected as text although they are stored as Guid. An absent property reads
        // as an empty string, which is what the failed backup must give.
        const auto read = [&](uint32_t rank, const char* name) {
            return FindTreeProperty<std::string>(ReadItemProperties(*item, rank), name)
                .value_or("");
        };
        EXPECT_EQ(read(0, "SessionId"), c.session_id);
        EXPECT_EQ(read(kComputedPropertiesRank, "BackupId"), c.backup_id);
    }
}

TEST(CommonStorageReader, RefusesNewerArchives) {
    // Version 8 is the last one accepted. The refusal of 9 has to come when the archive is opened,
    // before any item is read.
    EXPECT_TRUE(OpenRoot({}, {}, false, 8));
    const auto error = ThrownError([] { OpenRoot({}, {}, false, 9); });
    EXPECT_EQ(error.GetCode(), Messages::ArchiveVersionNotSupported.code);
    EXPECT_EQ(error.GetMessage(), u"The archive of version 9 is not supported.");
}

TEST(CommonStorageReader, ShowsTheBlobPropertiesThatOldClientsKnow) {
    // Returns the ranks of a child two levels down, which proves that the client's version and the
    // flag of the session are handed on to the items below.
    const auto get_ranks = [](uint32_t client, uint32_t archive, PropertyTree session_properties) {
        TreeItem session = MakeSession(1, std::move(session_properties));
        // Only the set in the middle holds "x", so reading it through the rank that is shown
        // proves that the renamed rank still leads to the data stored as 255.
        session.Children = {
            {.Uid = {u"a"}, .Properties = {{0, {}}, {255, {{"x", true}}}, {256, {}}}}};
        ArchiveOpenParameters parameters;
        parameters.AuxiliaryVersion = client;
        const auto item = OpenRoot({.Children = {session}}, parameters, false, archive)
                              ->GetChild({kSessionItemName})
                              ->GetChild({u"a"});
        const auto ranks = item->GetPropertyRanks();
        EXPECT_TRUE(item->HasProperties(ranks[1]));
        // Of the two numbers for this set just one may be valid at a time. If 255 is shown,
        // 0x10001 must be denied, and the other way round.
        EXPECT_FALSE(item->HasProperties(ranks[1] == 255 ? 0x10001 : 255));
        EXPECT_TRUE(ReadItemProperties(*item, ranks[1]).contains("x"));
        return ranks;
    };
    // The converted rank keeps the place of 255, so the list is no longer ascending: 0x10001
    // stands before 256.
    const std::vector<uint32_t> stored{0, 255, 256}, converted{0, 0x10001, 256};
    const PropertyTree flagged{{"ArchiveSessionInfo", EncodeInfo(true)}};
    // Conversion needs a client below 3, an archive of at least 3 and a session info with the flag
    // set. Each of the next three lines takes away one of these conditions and gets the stored
    // ranks.
    EXPECT_EQ(get_ranks(2, 3, flagged), converted);
    EXPECT_EQ(get_ranks(3, 3, flagged), stored);
    EXPECT_EQ(get_ranks(2, 2, flagged), stored);
    EXPECT_EQ(get_ranks(2, 3, {{"ArchiveSessionInfo", EncodeInfo()}}), stored);
    EXPECT_EQ(get_ranks(2, 3, {}), stored) << "a failed backup hides no others";
}

// ---- Where a backup lies

struct Place final : ArchivePlaceDelegate, BackupsAccessor {
    // There is no place behind this one, so a test can use only what is overridden here.
    Place() : ArchivePlaceDelegate(nullptr) {}
    std::shared_ptr<BackupsAccessor> GetBackupsAccessor() override {
        // The pointer shares no ownership, so the Place must outlive whoever holds the accessor.
        // It is a local of the test or a member of the fixture, and deleting it through the
        // pointer would be wrong.
        return {std::shared_ptr<void>(), this};
    }
    // Id 7 is found, 8 raises a damaged stream and any other id is not found. This lets a test
    // tell a backup that is merely unknown from a real failure.
    BackupInfo GetBackupInfo(const Guid& id) override {
        if (id == Guid{8}) throw Common::Error(Messages::StreamDamaged, u"site");
        if (id != Guid{7}) throw Common::Error(Messages::BackupNotFound, id.ToString());
        return {id, 100, 20, {10, 1, 2}, 3000};
    }
    // Goes to the same log as the written items, so a test sees that a dependency is registered
    // before the properties are written.
    void SetBackupDependencies(const Guid& ancestor, const Guid& backup) override {
        log.push_back("depends " + std::to_string(backup.Data1) + " on " +
                      std::to_string(ancestor.Data1));
    }
    void RemoveBackups(const std::set<Guid>&) override {}
    bool WriteBackupDependencies(Common::o_file&) override { return false; }

    std::vector<std::string> log;
};

TEST(SessionItemReaderCommonWrapper, TellsWhereTheBackupLies) {
    const auto read = [](const PropertyTree& stored) {
        Place place;
        const auto tree = std::make_shared<ItemTree>(MakeSession(1, stored));
        // The 5 comes back as the property "Chain", which is given even if the backup can't be
        // found.
        const auto item = CreateSessionItemReaderCommonWrapper(tree->OpenRoot(), 5, place);
        // The tree stores only rank 0. The wrapper adds the computed rank and leaves the stored
        // properties as they are.
        EXPECT_EQ(item->GetPropertyRanks(), (std::vector<uint32_t>{0, kComputedPropertiesRank}));
        EXPECT_TRUE(item->HasProperties(kComputedPropertiesRank));
        EXPECT_EQ(ReadItemProperties(*item, 0), stored);
        // None of the expected results contains "old", so ReadProperties has to replace the
        // content of the map and not add to it.
        PropertyTree properties{{"old", true}};
        item->ReadProperties(kComputedPropertiesRank, properties);
        return properties;
    };
    // GetBackupInfo gives the volumes as 10, 1, 2. They are expected in ascending order by number,
    // which differs from the order as text, "1,10,2".
    const PropertyTree all{{"Chain", uint64_t{5}},
                           {"BackupMetaOffset", uint64_t{100}},
                           {"BackupMetaSize", uint64_t{20}},
                           {"BackupMetaVolumes", u"1,2,10"},
                           {"BackupSize", uint64_t{3000}}};
    const PropertyTree only_chain{{"Chain", uint64_t{5}}};
    const auto info = EncodeInfo(), old_info = EncodeInfo(false, 1);
    // The backup is looked up by SessionId, or by BackupId if the session info says version 1. An
    // unknown id, no id or an info that can't be decoded leaves only the chain, and a SessionId
    // alone is enough.
    EXPECT_EQ(read({{"ArchiveSessionInfo", info}, {"SessionId", Guid{7}}}), all);
    EXPECT_EQ(read({{"ArchiveSessionInfo", old_info}, {"BackupId", Guid{7}}}), all);
    EXPECT_EQ(read({{"ArchiveSessionInfo", info}, {"SessionId", Guid{6}}}), only_chain);
    EXPECT_EQ(read({{"ArchiveSessionInfo", info}}), only_chain);
    EXPECT_EQ(read({{"ArchiveSessionInfo", std::vector<uint8_t>{1}}}), only_chain);
    EXPECT_EQ(read({{"SessionId", Guid{7}}}), all);
    // Only "not found" is tolerated. Other errors have to reach the caller, or a damaged archive
    // would look like one that lacks the backup.
    EXPECT_EQ(ThrownError([&] {
                  read({{"ArchiveSessionInfo", info}, {"SessionId", Guid{8}}});
              }).GetCode(),
              Messages::StreamDamaged.code);
}

// ---- Writing

// Logs what is written.
class LoggingWriter final : public ItemWriter {
public:
    // Keeps a reference to the log, which has to outlive the writer and all children made from it.
    LoggingWriter(std::vector<std::string>& log, std::string name)
        : log_(log), name_(std::move(name)) {}

    // One line for each call: the item's name, the rank and the property names in the order of the
    // map. A Guid adds its Data1, so BackupId with Guid{3} at rank 0 of "Session" gives "Session 0
    // BackupId3".
    void WriteProperties(uint32_t rank, const PropertyTree& properties) override {
        std::string line = name_ + " " + std::to_string(rank);
        for (const auto& [name, value] : properties) {
            line += " " + name;
            if (const auto* id = std::get_if<Guid>(&value)) line += std::to_string(id->Data1);
        }
        log_.push_back(line);
    }
    std::shared_ptr<RandomAccessOutputStream> CreateBlob(const BlockInfo&) override {
        return nullptr;
    }
    std::shared_ptr<PathBuilder> GetPath() override { return nullptr; }
    // Creation itself is not logged and the rank is dropped. A child shows up in the log only when
    // it is written to or closed.
    std::shared_ptr<ItemWriter> CreateChild(uint32_t, const ItemUid& uid) override {
        return std::make_shared<LoggingWriter>(log_, Common::Utf8FromUtf16(uid.FullPath));
    }
    std::shared_ptr<ItemWriter> CreateReferencedChild(uint32_t rank, const ItemUid& uid) override {
        return CreateChild(rank, uid);
    }
    void AddChildReference(const ItemUid&) override {}
    void RemoveChild(const Common::String&) override {}
    // The line has no name on purpose of the check: it appears only if the layer hands the child
    // on in one piece, while a child that the layer takes apart shows as separate writes and a
    // close.
    void AddChild(const ChildItemData&) override { log_.push_back("whole child"); }
    void Close() override { log_.push_back(name_ + " closed"); }

private:
    std::vector<std::string>& log_;
    const std::string name_;
};

class LoggingStorageWriter final : public DeletionRecorder {
public:
    explicit LoggingStorageWriter(std::vector<std::string>& log) : log_(log) {}

    std::shared_ptr<ItemWriter> OpenRoot(const PropertyTree& options,
                                         const std::shared_ptr<LinkResolver>&) override {
        // Logs the version that the layer passes down, or "-" if it passes none.
        const auto version = FindTreeProperty<uint64_t>(options, "DesiredArchiveVersion");
        log_.push_back("root " + (version ? std::to_string(*version) : "-"));
        return std::make_shared<LoggingWriter>(log_, "");
    }
    void Save() override { log_.push_back("saved"); }

private:
    std::vector<std::string>& log_;
};

class CommonStorageWriterTest : public testing::Test {
protected:
    // Wraps the current fields anew, so changes to them count from the next call on. Guid{1} is
    // the id of the session that writes and appears in the log as SessionId1.
    std::shared_ptr<ItemStorageWriter> Open(std::optional<uint32_t> archive_version = {}) {
        ItemStorage storage;
        storage.Reader = std::make_shared<VersionedReader>(reader, archive_version);
        storage.Writer = writer;
        storage.Properties.TracksDirtyState = tracks_dirty_state;
        return WrapInCommonLayer(storage, Guid{1}, MODE_APPEND, parameters,
                                 place.GetBackupsAccessor())
            .Writer;
    }

    // Must stay above the writer, whose initializer takes a reference to place.log, since members
    // are built in the order of their declaration.
    Place place;
    ArchiveOpenParameters parameters;
    bool tracks_dirty_state = true;
    std::shared_ptr<ItemStorageReader> reader = std::make_shared<ItemTree>(TreeItem{});
    std::shared_ptr<LoggingStorageWriter> writer =
        std::make_shared<LoggingStorageWriter>(place.log);
    std::shared_ptr<LinkResolver> resolver =
        std::make_shared<LinkResolver>(std::make_shared<ItemByUidFinder>());
};

TEST_F(CommonStorageWriterTest, GivesBackupsTheirIds) {
    const ItemUid uid{kSessionItemName, kSessionItemType, 5};
    const auto root = Open()->OpenRoot({}, resolver);
    const auto session = root->CreateChild(0, uid);
    // The dependency of 3 on 2 is registered first, then the properties go on unchanged. The
    // BackupId at rank 4 registers nothing, because only rank 0 describes the backup. SessionId
    // follows as a write of its own on Close.
    session->WriteProperties(0, {{"BackupId", Guid{3}}, {"BackupAncestor", Guid{2}}});
    session->WriteProperties(4, {{"BackupId", Guid{9}}});
    session->Close();
    // The backup written a moment ago already counts, though the reader doesn't know it.
    EXPECT_EQ(ThrownError([&] { root->AddChild({.Uid = uid}); }).GetCode(),
              Messages::BackupExists.code);
    // A backup that is added whole needs its SessionId too, so it is taken apart into writes and a
    // close. The item after it is no backup and gets no id.
    root->AddChild({.Uid = {kSessionItemName, kSessionItemType, 6}});
    root->CreateChild(0, {u"other"})->Close();
    EXPECT_THAT(place.log,
                ElementsAre("root -", "depends 3 on 2", "Session 0 BackupAncestor2 BackupId3",
                            "Session 4 BackupId9", "Session 0 SessionId1", "Session closed",
                            "Session 0 SessionId1", "Session closed", "other closed"));
}

TEST_F(CommonStorageWriterTest, TakesNoTwoBackupsOfOneTime) {
    const PropertyTree sound{{"TotalSize", uint64_t{5}}, {"ArchiveSessionInfo", EncodeInfo()}};
    const PropertyTree damaged{{"ItemDirtyState", u"?"}};
    // Time 2 has only a failed backup and may be used again. Time 3 has a failed and a sound one
    // and is refused, as is 4, whose state can't be read.
    reader = std::make_shared<ItemTree>(
        TreeItem{.Children = {MakeSession(1, sound), MakeSession(2, {}), MakeSession(3, {}),
                              MakeSession(3, sound), MakeSession(4, damaged)}});
    const auto find_refused = [&] {
        BackupTimes refused;
        const auto root = Open()->OpenRoot({}, resolver);
        for (const int64_t time : {1, 2, 3, 4, 5}) {
            // Also drops the line logged by OpenRoot, so that only the attempt to add counts.
            place.log.clear();
            const ItemUid uid{kSessionItemName, kSessionItemType, time};
            const auto error = ThrownError([&] { root->AddChild({.Uid = uid}); });
            // Exactly one of the two must hold: the backup is refused and nothing is written, or
            // something is written and it is not refused.
            EXPECT_NE(error.GetCode() == Messages::BackupExists.code, place.log.size() != 0);
            if (error) refused.insert(time);
        }
        return refused;
    };
    EXPECT_EQ(find_refused(), BackupTimes({1, 3, 4}));

    // Other storages have none.
    tracks_dirty_state = false;
    // The reader still holds the times 1 to 4, but without tracking the taken times come from the
    // resolver's root. Both of its backups lack properties and are refused all the same, since
    // none counts as failed.
    const TreeItem others{.Children = {MakeSession(2, {}), MakeSession(5, {})}};
    const auto all = std::make_shared<ItemTree>(others)->OpenRoot(resolver);
    resolver->SetRoot(all);
    EXPECT_EQ(find_refused(), BackupTimes({2, 5}));
}

TEST_F(CommonStorageWriterTest, StoresTheBackupIdInTheFirstArchives) {
    parameters.ArchiveVersion = 1;
    const auto root = Open()->OpenRoot({}, resolver);
    // Nothing is written to this backup, so the session's id 1 serves as its BackupId and is
    // stored together with SessionId on Close. The 0 stands for no ancestor.
    root->CreateChild(0, {kSessionItemName, kSessionItemType, 5})->Close();
    const auto session = root->CreateReferencedChild(0, {kSessionItemName, kSessionItemType, 6});
    // An id given by the client takes the place of the session's. Id 1 was registered before, so
    // both dependencies are in the log, but only 3 is stored, and Close writes it again with
    // SessionId.
    session->WriteProperties(0, {{"BackupId", Guid{3}}});
    session->Close();
    EXPECT_THAT(place.log, ElementsAre("root -", "depends 1 on 0", "Session 0 BackupId1 SessionId1",
                                       "Session closed", "depends 1 on 0", "depends 3 on 0",
                                       "Session 0 BackupId3", "Session 0 BackupId3 SessionId1",
                                       "Session closed"));
}

TEST_F(CommonStorageWriterTest, StoresTheBlobPropertiesOfOldClientsByTheirNewRank) {
    // The archive has version 3 unless the options ask for another. Session, "a" and "b" are not
    // closed, so no closing line of theirs is expected.
    const auto write = [&](uint32_t client, const PropertyTree& options) {
        place.log.clear();
        parameters.AuxiliaryVersion = client;
        const auto session =
            Open(3)->OpenRoot(options, resolver)->CreateChild(0, {u"S", kSessionItemType, 5});
        const auto child = session->CreateChild(0, {u"a"});
        child->CreateReferencedChild(0, {u"b"})->WriteProperties(0x10001, {});
        child->AddChild({.Uid = {u"c"}, .Properties = {{0x10001, {}}}});
        return place.log;
    };
    // For client 2 rank 0x10001 is stored as 255, and the added child has to be taken apart to
    // change its rank. For client 3 the rank stays 65537, the same number in decimal, and the
    // child goes on whole.
    EXPECT_THAT(write(2, {}), ElementsAre("root 3", "b 255", "c 255", "c closed"));
    EXPECT_THAT(write(3, {}), ElementsAre("root 3", "b 65537", "whole child"));
    // The desired version wins over the archive's 3, and at version 4 nothing is converted even
    // for client 2.
    EXPECT_THAT(write(2, {{"DesiredArchiveVersion", uint64_t{4}}}),
                ElementsAre("root 4", "b 65537", "whole child"));
}

TEST_F(CommonStorageWriterTest, RemovesFailedBackups) {
    const PropertyTree sound{{"TotalSize", uint64_t{5}}, {"ArchiveSessionInfo", EncodeInfo()}};
    PropertyTree damaged = sound;
    damaged["ItemDirtyState"] = u"?";
    // Only chain 2 consists of failed backups alone. Backup 11 shares its chain with the sound 10,
    // time 30 also has a sound backup, 40 lacks just the session info, and the state of 50 can't
    // be read.
    const auto tree = std::make_shared<ItemTree>(TreeItem{
        .Children = {MakeSession(10, sound), MakeSession(11, {}), MakeSession(20, {}),
                     MakeSession(21, {}), MakeSession(30, {}), MakeSession(30, sound),
                     MakeSession(40, {{"TotalSize", uint64_t{5}}}), MakeSession(50, damaged)}});
    reader = std::make_shared<ChainedStorageReader>(
        tree, DeletionPlan{{1, {10, 11}}, {2, {20, 21}}, {3, {30}}, {4, {40}}, {5, {50}}});
    const auto save = [&](std::optional<uint32_t> mask) {
        place.log.clear();
        writer->Deleted.clear();
        // The mask stays in the fixture's parameters for later calls, so the call that wants the
        // default has to be the first.
        if (mask) parameters.WriteOptions.emplace().Backup.RemovedFailedBackups = *mask;
        const auto storage = Open();
        storage->OpenRoot({}, resolver);
        storage->Save();
        // Deletions are recorded in Deleted and not in the log, so these two lines also prove that
        // opening and saving went through.
        EXPECT_THAT(place.log, ElementsAre("root -", "saved"));
        return writer->Deleted;
    };
    // By default failed backups are removed, but one that lacks nothing except the session info is
    // kept. FAILED_WITHOUT_INFO adds chain 4, and 0 turns removal off.
    EXPECT_THAT(save({}), ElementsAre(DeletionPlan{{2, {20, 21}}}));
    EXPECT_THAT(save(FAILED_WITHOUT_INFO), ElementsAre(DeletionPlan{{2, {20, 21}}, {4, {40}}}));
    EXPECT_THAT(save(0), IsEmpty());

    // What fails here must not cost the new backup.
    tree->OnCall = [](const std::string&) { throw Common::Error(Messages::OperationNotSupported); };
    // With FAILED_DIRTY chain 2 would be due, but the error from the tree leaves the plan empty,
    // while the log must still show the root opened and the storage saved.
    EXPECT_THAT(save(FAILED_DIRTY), IsEmpty());
}

}  // namespace
}  // namespace VizOdiziv
