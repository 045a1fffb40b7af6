/*
 * Checks a storage that keeps backups in chains, with the data of chain N in streams named
 * bunch_N_rank_M, over files that live in memory, so that a test can drop, cut or alter one
 * between two sessions. The fixture's Backup() and Delete() each open a new place and session over
 * the shared streams, commit and close again; Describe() then reads back what is stored, to be
 * compared with DescribeBackups() of what should be there. State thus passes from step to step
 * through the streams, except where a test holds a session open itself. A random test does the
 * same against a small model that knows chains and references.
 */
#include "archive/storages/ranked/sqlite_ranked_storage.h"

#include <gtest/gtest.h>

#include <fstream>
#include <future>
#include <random>

#include "archive/places/locations/open_place.h"
#include "archive/places/stream_names.h"
#include "archive/storages/ranked/ranked_database_provider.h"
#include "core/file/messages.h"
#include "core/process/command.h"
#include "platform/agent/folder_location.h"
#include "support/memory_place.h"
#include "support/place_backup.h"
#include "support/storage_session.h"
#include "support/temp_directory.h"
#include "support/thrown_error.h"
#include "support/watched_canceller.h"

namespace VizOdiziv {
namespace {

namespace fs = std::filesystem;
using Common::Error;
using Common::String;

// Tests expect this code when an append meets a chain that lacks a stream or has a damaged one.
// The way on is then MODE_APPEND_NEW, which begins a chain of its own.
constexpr uint32_t kFullBackupRequired = 0x165001C;

// The password is set for reading as well as for writing, because one value serves Backup(),
// Delete() and Describe() alike, and a session that writes also has to read what is stored.
ArchiveOpenParameters WithPassword(const String& password) {
    ArchiveOpenParameters parameters;
    parameters.ReadOptions.emplace().Password = password;
    parameters.WriteOptions.emplace().ArchiveProtection = {true, password, 3};
    return parameters;
}

class SqliteRankedStorage : public testing::Test {
protected:
    // A new place at each call, so that a step sees what the one before left in the streams and
    // not what it held in memory.
    std::shared_ptr<ArchivePlace> Open(uint32_t mode) { return OpenMemoryPlace(streams_, mode); }

    // Hands the error back instead of throwing it, so ASSERT_FALSE(Backup(...)) demands success
    // and GetCode() tells why a backup was refused. Opening, writing and committing all happen
    // inside the lambda: a refusal at any of them comes back in the same way, and the session is
    // closed before the next step begins. MODE_APPEND goes on with the newest chain, or begins the
    // first one in an empty archive; MODE_APPEND_NEW begins another.
    Error Backup(int64_t time, uint32_t mode = MODE_APPEND,
                 const ArchiveOpenParameters& parameters = {}, const PropertyTree& options = {}) {
        return ThrownError([&] {
            StorageSession session(Open(mode), mode, parameters);
            session.Write(MakeBackup(time), options);
            session.Commit();
        });
    }

    // Reads in a session of its own, so the text shows what is stored, not what a writing session
    // still remembers.
    std::string Describe(const ArchiveOpenParameters& parameters = {}) {
        return StorageSession(Open(MODE_READ), MODE_READ, parameters).Describe();
    }

    // As a deletion does that breaks off there.
    void LoseStream(const String& name) { Open(MODE_MODIFY)->Delete(name); }

    // Names come in the order of bunches, then of ranks, so back() is the highest rank of the
    // newest bunch, which tells a test into which chain the last backup went. Bunches 1 to 19 are
    // enough even for the random test, which makes at most 12 backups an archive. Databases of
    // ranks above 3 are left out.
    std::vector<String> GetDatabases() {
        const auto place = Open(MODE_READ);
        std::vector<String> names;
        for (uint64_t bunch = 1; bunch < 20; ++bunch)
            for (uint32_t rank = 0; rank < 4; ++rank)
                if (place->DoesExist(GetRankMetaStreamName(bunch, rank)))
                    names.push_back(GetRankMetaStreamName(bunch, rank));
        return names;
    }

    // A part of the file's name will do, and the first match wins. Where a rank may have both
    // metadata and blobs, the caller has to say which it wants. Without a match the test is marked
    // as failed but goes on with an empty name.
    String FindFile(const String& stream) {
        for (const String& name : streams_->GetNames())
            if (name.find(stream) != name.npos) return name;
        ADD_FAILURE() << Common::Utf8FromUtf16(stream);
        return {};
    }

    // Without the place's knowledge.
    void DeleteFile(const String& stream) { streams_->DeleteStream(FindFile(stream)); }

    // Returns what was really deleted, which may be less than was asked for, even nothing, as a
    // chain goes only as a whole and only if none that stays refers to it. Unlike Backup() it lets
    // errors through, so a test that expects one wraps the call in ThrownError().
    BackupTimes Delete(const BackupTimes& backups, const ArchiveOpenParameters& parameters = {}) {
        StorageSession session(Open(MODE_MODIFY), MODE_MODIFY, parameters);
        const BackupTimes deleted = session.Delete(backups);
        session.Commit();
        return deleted;
    }

    // What sqlite3 prints of a stored database.
    std::string Query(const String& database, const std::string& sql) {
        const fs::path file = folder_.Path() / "database";
        // The sqlite3 tool needs a real file, so the stream is copied out, over the copy of an
        // earlier query. The unnamed ofstream is destroyed at the end of this statement, which
        // flushes and closes the file before the tool opens it.
        std::ofstream(file) << ReadStream(*Open(MODE_READ), database);
        std::string output;
        // With stderr joined to the output, a complaint of the tool lands in the returned text and
        // makes the comparison fail instead of going unseen.
        Common::RunCommandCaptureOutput(output,
                                        "sqlite3 " + file.string() + " \"" + sql + "\" 2>&1");
        return output;
    }

    const TempDirectory folder_;
    // Outlives the places opened over it. A test that runs several cases puts new streams here to
    // begin with an empty archive, and sets OnCall to watch calls or make them fail.
    std::shared_ptr<MemoryStreams> streams_ = std::make_shared<MemoryStreams>();
};

// Makes backups of a tree that changes. Some items of a new backup refer to those of earlier ones.
class RandomBackups {
public:
    explicit RandomBackups(unsigned seed) : random_(seed) {}

    // A plain remainder instead of a distribution: the numbers of mt19937 are fixed by the
    // standard, while those of the distributions differ between libraries. The count must not be
    // 0.
    size_t Pick(size_t count) { return random_() % count; }

    // Makes the next backup of the history. Those in earlier are what the archive still holds, so
    // a reference made here has a target when the backup is written.
    TreeItem Make(const std::vector<TreeItem>& earlier) {
        // Each time lies 1 to 1000 after the last one, so no two backups of a history share a
        // time. The first lies between -1999 and -1000, which brings negative times into play.
        time_ += 1 + Pick(1000);
        if (time_ == 0) ++time_;  // a reference to 0 would mean any backup
        // Has to follow the choice of the time, for MakeItem() stamps the children with time_. The
        // item itself gets its uid from the caller.
        TreeItem backup = MakeItem(3);
        backup.Uid = SessionUid(time_);
        if (!earlier.empty()) {
            // One earlier backup of whatever chain is the source of all references. So they also
            // lead from one chain to another, which is what keeps chains from being deleted.
            const TreeItem& other = earlier[Pick(earlier.size())];
            AddReferences(other, kSessionItemName, backup);
        }
        return backup;
    }

private:
    // Depth counts the levels still allowed below the item: a backup made with 3 has at most three
    // levels of children, and an item of depth 0 has none.
    TreeItem MakeItem(int depth) {
        // The ranks leave gaps, and 256 does not fit into a byte, so a rank that is cut short or
        // taken for a dense index would show. Items, properties and blobs draw from the same list.
        constexpr uint32_t ranks[] = {0, 1, 2, 3, 7, 256};
        TreeItem item{.Rank = ranks[Pick(6)]};
        for (size_t i = Pick(4); i > 0; --i) {
            // The same rank may be drawn twice, and the same name as well. Then the sets are
            // merged and the later value replaces the earlier, so an item may have fewer
            // properties than were counted out.
            PropertyTree& properties = item.Properties[ranks[Pick(6)]];
            for (size_t j = 1 + Pick(12); j > 0; --j)
                properties["Property" + std::to_string(Pick(40))] = MakeValue();
        }
        for (size_t i = Pick(3); i > 0; --i) {
            // At least a third of the blobs are empty, since the first factor is often 0. The
            // longest has 2 * 1999 = 3998 bytes.
            std::string bytes(Pick(3) * Pick(2000), '\0');
            for (char& byte : bytes) byte = static_cast<char>(random_());
            // The counter is part of the blob's key, so the two blobs an item may have differ in
            // it even when both get the same rank.
            item.Blobs.push_back(
                {{static_cast<uint8_t>(i), ranks[Pick(6)]}, ToBuffer(bytes.data(), bytes.size())});
        }
        for (size_t i = depth > 0 ? Pick(8) : 0; i > 0; --i) {
            item.Children.push_back(MakeItem(depth - 1));
            constexpr const char16_t* endings[] = {u"", u"/\\", u".txt", u"\u4E16\u754C"};
            // item_count_ runs on through the whole history, so no child has the name of another,
            // not even in a different backup, and a reference resolved to the wrong item can't
            // look right by chance. Some endings hold path separators, so a path has to be built
            // by PathBuilder, not by joining names.
            item.Children.back().Uid = {Common::ToUtf16String(++item_count_) + endings[Pick(4)],
                                        static_cast<uint32_t>(Pick(3)), time_};
        }
        return item;
    }

    PropertyValueType MakeValue() {
        // Covers the types of value used here. A 32-bit number shifted by 0 to 32 gives integers
        // of many widths, up to the full 64 bits. Strings and byte arrays have 0 to 19 elements,
        // so empty ones occur, and the letter of the strings takes two bytes in UTF-8.
        switch (Pick(4)) {
            case 0:
                return uint64_t{random_()} << Pick(33);
            case 1:
                return String(Pick(20), u'\u00DF');
            case 2:
                return Pick(2) == 0;
            default:
                return std::vector<uint8_t>(Pick(20), 0);
        }
    }

    // References are no targets, but may stand below one.
    void AddReferences(const TreeItem& folder, const String& path, TreeItem& item) {
        for (const TreeItem& other : folder.Children) {
            // Of the items that are no references, about a third is passed over together with what
            // lies below.
            if (other.IsReference || Pick(3) == 0) continue;
            const String other_path = PathBuilder(path).GetChildPath(other.Uid.FullPath);
            // Either something below the item is referred to or the item itself, not both. All
            // references become direct children of the new backup, however deep their targets lie.
            if (Pick(2) == 0) {
                AddReferences(other, other_path, item);
            } else {
                // The copy keeps the time of the target, which says in which backup to look. Only
                // the path changes: a child knows its own name, while a reference needs the whole
                // path from the session item down.
                ItemUid uid = other.Uid;
                uid.FullPath = other_path;
                item.Children.push_back({.Uid = uid, .IsReference = true});
            }
        }
    }

    std::mt19937 random_;
    int64_t time_ = -2000;
    int item_count_ = 0;
};

// ---- Against a model

struct StoredBackup {
    // Tells which backups belong together, and no more: the model compares these numbers with each
    // other and not with those in the stream names.
    uint64_t Chain;
    TreeItem Item;
};

// Searches the whole tree, since a reference may stand at any depth. The time alone is enough for
// the caller to find the chain of the target, because times are unique in the model.
void AddReferencedTimes(const TreeItem& item, BackupTimes& times) {
    for (const TreeItem& child : item.Children) {
        if (child.IsReference) times.insert(child.Uid.BackupTime);
        AddReferencedTimes(child, times);
    }
}

// Whole chains, and none to which one that stays refers.
BackupTimes FindDeletable(const std::vector<StoredBackup>& backups, const BackupTimes& asked) {
    std::set<uint64_t> staying;
    // One backup that was not asked for is enough to keep its whole chain.
    for (const auto& [chain, item] : backups)
        if (!asked.contains(item.Uid.BackupTime)) staying.insert(chain);
    // Repeats until a round adds no chain, as a chain that is kept may need another in turn. Say
    // chain 1 holds 10, chain 2 holds 20 with a reference to 10, chain 3 holds 30 with one to 20,
    // and 10 and 20 are asked for. Chain 3 stays at first, round one adds chain 2, round two chain
    // 1, round three nothing, so nothing can go. If no chain stays, 0 equals the size at once and
    // everything asked for is deletable.
    for (size_t count = 0; std::exchange(count, staying.size()) != staying.size();) {
        BackupTimes referenced;
        for (const auto& [chain, item] : backups)
            if (staying.contains(chain)) AddReferencedTimes(item, referenced);
        for (const auto& [chain, item] : backups)
            if (referenced.contains(item.Uid.BackupTime)) staying.insert(chain);
    }
    BackupTimes deletable;
    for (const auto& [chain, item] : backups)
        if (!staying.contains(chain)) deletable.insert(item.Uid.BackupTime);
    return deletable;
}

// Plays histories of 12 steps and compares the whole archive with the model after each. About a
// quarter of the steps delete, the others write a backup in one of three modes.
TEST_F(SqliteRankedStorage, ShowsWhatWasWrittenAndNotDeleted) {
    // With STORAGE_TEST_SEEDS=1000 it takes minutes.
    const char* const seeds = getenv("STORAGE_TEST_SEEDS");
    // Unless the variable is set, seeds 0 and 1 run. The trace names the seed, which is enough to
    // repeat a failure alone.
    for (int seed = 0; seed < (seeds ? std::stoi(seeds) : 2); ++seed) {
        SCOPED_TRACE(seed);
        streams_ = std::make_shared<MemoryStreams>();
        RandomBackups random(seed);
        std::vector<StoredBackup> backups;
        const auto get_items = [&] {
            std::vector<TreeItem> items;
            for (const StoredBackup& backup : backups) items.push_back(backup.Item);
            return items;
        };
        for (int step = 0; step < 12; ++step) {
            if (!backups.empty() && random.Pick(4) == 0) {
                BackupTimes asked;
                for (const StoredBackup& backup : backups)
                    if (random.Pick(4) != 0) asked.insert(backup.Item.Uid.BackupTime);
                const BackupTimes expected = FindDeletable(backups, asked);
                StorageSession session(Open(MODE_MODIFY), MODE_MODIFY);
                // Has to match exactly: to delete too little is as wrong here as to delete what
                // another backup needs.
                ASSERT_EQ(session.Delete(asked), expected);
                session.Commit();
                std::erase_if(backups, [&](const StoredBackup& backup) {
                    return expected.contains(backup.Item.Uid.BackupTime);
                });
            } else {
                constexpr uint32_t modes[] = {MODE_APPEND, MODE_APPEND_CHANGES, MODE_APPEND_NEW};
                const uint32_t mode = modes[random.Pick(3)];
                // An append joins the chain of the last backup that is left, which after a
                // deletion may be an older chain than the one written last. With none left this is
                // 0, and the next backup gets chain 1 whatever its mode.
                const uint64_t newest = backups.empty() ? 0 : backups.back().Chain;
                const TreeItem item = random.Make(get_items());
                StorageSession session(Open(mode), mode);
                session.Write(item);
                // Leaves the session uncommitted and the model unchanged, so a trace of this
                // backup in the archive would fail the next comparison. The generator has moved
                // on, so the time is not used again.
                if (random.Pick(5) == 0) continue;  // given up
                session.Commit();
                // MODE_APPEND_CHANGES counts as going on with the newest chain, just like
                // MODE_APPEND.
                const bool is_new = newest == 0 || mode == MODE_APPEND_NEW;
                backups.push_back({newest + is_new, item});
            }
            ASSERT_EQ(Describe(), DescribeBackups(get_items()));
        }
        // SQLite answers the first check with "ok" and the second with a row for each violation,
        // so "ok" alone means that both found nothing.
        for (const String& name : GetDatabases())
            EXPECT_EQ(Query(name, "PRAGMA integrity_check; PRAGMA foreign_key_check"), "ok\n");
    }
}

// ---- Streams that are lost or damaged

TEST_F(SqliteRankedStorage, AddsNothingToABunchThatLacksAStream) {
    // Metadata and blobs of several ranks take their turn, as the loss of any one of them has to
    // stop the append, not just that of the main database.
    for (const String name : {u"bunch_1_rank_1_meta.sqlite", u"bunch_1_rank_3_meta.sqlite",
                              u"bunch_1_rank_1_blob", u"bunch_1_rank_2_blob"})
        for (const bool is_file_deleted : {false, true}) {
            SCOPED_TRACE(Common::Utf8FromUtf16(name));
            streams_ = std::make_shared<MemoryStreams>();
            ASSERT_FALSE(Backup(1));
            // The two ways differ in what the place knows: LoseStream() deletes through it,
            // DeleteFile() behind its back. The storage has to notice either.
            is_file_deleted ? DeleteFile(name) : LoseStream(name);
            EXPECT_EQ(Backup(2).GetCode(), kFullBackupRequired);
            ASSERT_FALSE(Backup(3, MODE_APPEND_NEW));
            ASSERT_FALSE(Backup(4));
            // Backup 4 went on in the second chain: it neither returned to the broken first one
            // nor began a third.
            EXPECT_EQ(GetDatabases().back(), u"bunch_2_rank_3_meta.sqlite");
        }
}

TEST_F(SqliteRankedStorage, AddsNothingToAStreamThatIsTooShort) {
    ASSERT_FALSE(Backup(1));
    const String file = FindFile(u"bunch_1_rank_1_blob");
    // This was the entire file after backup 1, so nothing within it looks broken. That it is too
    // short can only be told from what is stored elsewhere.
    const std::string bytes = streams_->Load(file);  // a whole stream, only older
    ASSERT_FALSE(Backup(2));
    for (const std::string& left : {bytes, bytes + "cut"}) {
        streams_->Store(file, left);
        EXPECT_EQ(Backup(3).GetCode(), kFullBackupRequired);
        // A refusal must leave the file alone: it is neither completed nor cut back to a length
        // that fits.
        EXPECT_EQ(streams_->Load(file), left);
    }
}

TEST_F(SqliteRankedStorage, AddsNothingToADamagedDatabase) {
    ASSERT_FALSE(Backup(1));
    const String file = FindFile(u"bunch_1_rank_2_meta");
    std::string bytes = streams_->Load(file);
    // One bit in the middle, so that the size and the end of the file stay as they were.
    bytes[bytes.size() / 2] ^= 1;
    streams_->Store(file, bytes);
    EXPECT_EQ(Backup(2).GetCode(), kFullBackupRequired);
    EXPECT_FALSE(Backup(3, MODE_APPEND_NEW));
    // The new chain goes beside the damaged file and does not repair or replace it.
    EXPECT_EQ(streams_->Load(file), bytes);
}

// So do recovery tools leave them.
TEST_F(SqliteRankedStorage, GoesOnWithFilesThatEndInZeros) {
    for (const ArchiveOpenParameters& parameters : {ArchiveOpenParameters(), WithPassword(u"a")}) {
        streams_ = std::make_shared<MemoryStreams>();
        for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW, parameters));
        // Appends the zeros to each file of the archive, those of both chains and those of the
        // place itself, with no session open.
        for (const String& name : streams_->GetNames())
            streams_->Store(name, streams_->Load(name) + std::string(5000, '\0'));
        // Goes on with the chain of backup 2, so the storage has to find the true end of these
        // files both to read and to write.
        ASSERT_FALSE(Backup(3, MODE_APPEND, parameters));
        EXPECT_EQ(Describe(parameters), DescribeBackups(BackupTimes{1, 2, 3}));

        // Being lenient about the zeros must not blunt the check of the data: a flipped bit is
        // still reported, which here means a result that is true.
        const String file = FindFile(u"bunch_1_rank_0");
        std::string bytes = streams_->Load(file);
        bytes[bytes.size() / 2] ^= 1;
        streams_->Store(file, bytes);
        EXPECT_TRUE(Open(MODE_READ)->CheckDataIntegrity(u"bunch_1_rank_0_meta.sqlite"));
    }
}

// Plays a tool that copies the files one by one while the archive changes under it. The files of
// the first bunch are passed over, as though they had been deleted before their turn, and those of
// the second are taken as they were before backup 3.
TEST_F(SqliteRankedStorage, IsReadInACopyThatWasMadeDuringABackup) {
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    const auto copy = std::make_shared<MemoryStreams>();
    for (const String& name : streams_->GetNames())
        if (name.find(u"bunch_1") == name.npos) copy->Store(name, streams_->Load(name));
    EXPECT_EQ(Delete({1}), BackupTimes{1});
    ASSERT_FALSE(Backup(3));
    // Taken later than the rest: it stems from the time after backup 3, whose data the copied
    // second bunch lacks. The copy has to show backup 2 alone and still accept a new one.
    copy->Store(u"site_dup.qxf", streams_->Load(u"site_dup.qxf"));
    streams_ = copy;
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2}));
    ASSERT_FALSE(Backup(4));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2, 4}));
}

TEST_F(SqliteRankedStorage, KnowsEveryDamageToTheEndOfAStream) {
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    for (const String name : {u"bunch_2_rank_1_blob", u"bunch_2_rank_1_meta"}) {
        const String file = FindFile(name);
        const std::string bytes = streams_->Load(file);
        // Counts bytes from the end: 2 is the last but one, then 5, 8 and so on up to 98. The
        // unsigned -i below wraps around and becomes a negative offset again when it is converted
        // to the iterator's difference type.
        for (size_t i = 2; i < 100; i += 3) {
            SCOPED_TRACE(i);
            std::string damaged = bytes;
            damaged.end()[-i] ^= 0x24;
            streams_->Store(file, damaged);
            EXPECT_EQ(Backup(3).GetCode(), kFullBackupRequired);
            const StorageSession session(Open(MODE_READ), MODE_READ);
            // The plan names chain 1 with its only backup. Damage in chain 2 must not hold back
            // its deletion, so the plan has to come back unchanged.
            const DeletionPlan plan{{1, {1}}};
            EXPECT_EQ(session.GetStorage().Reader->KeepFullyCoveredChains(plan), plan);
        }
        // Restored before the next stream has its turn, so that one file at a time is damaged.
        streams_->Store(file, bytes);
    }
}

TEST_F(SqliteRankedStorage, BeginsAnewBehindABadSector) {
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    // Makes each read fail whose description has the given part in it. A later call replaces the
    // watcher of an earlier one. The part is captured by value, since the argument is gone by the
    // time the watcher runs.
    const auto fail = [&](const std::string& stream) {
        streams_->OnCall = [stream](const std::string& call) {
            if (call.starts_with("Read ") && call.find(stream) != call.npos)
                throw Error(Messages::CannotReadFile);
        };
    };
    // Here the data of no chain can be read, and so not even a new chain may begin.
    fail("bunch_");  // the network
    EXPECT_TRUE(Backup(3, MODE_APPEND_NEW));
    // Now just the main database of the newest chain fails. It can't be extended, and backup 1
    // can't go while this is the newest. A new chain is allowed, and behind it the deletion of 1
    // works although the reads still fail; backup 2 is then no longer listed.
    fail("bunch_2_rank_0");
    EXPECT_TRUE(Backup(3));
    EXPECT_TRUE(ThrownError([&] { Delete({1}); }));
    EXPECT_FALSE(Backup(3, MODE_APPEND_NEW));
    EXPECT_FALSE(Backup(4));
    EXPECT_EQ(Delete({1}), BackupTimes{1});
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{3, 4}));
}

TEST_F(SqliteRankedStorage, KeepsAChainThatIsMissingForAMoment) {
    bool was_reached = true;
    // Takes the file away at the first call that asks for it, in the next round at the second, and
    // so on, until neither the backup nor the deletion makes that many such calls. The flag starts
    // as true to enter the loop.
    for (int moment = 0; was_reached; ++moment) {
        SCOPED_TRACE(moment);
        streams_ = std::make_shared<MemoryStreams>();
        for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
        DeleteFile(u"_gen");  // files may be missing
        const String file = FindFile(u"bunch_2_rank_0");
        const std::string bytes = streams_->Load(file);
        was_reached = false;
        const auto miss_once = [&](const auto& work) {
            // The count and the flag live in the watcher itself, so they begin anew for the backup
            // and for the deletion.
            streams_->OnCall = [&, calls = 0, is_missing = false](const std::string& call) mutable {
                // The file is missing just until the next call of whatever kind, which is shorter
                // than any real loss.
                if (std::exchange(is_missing, false)) streams_->Store(file, bytes);
                const bool asks = call.starts_with("OpenStream") || call.starts_with("DoesStream");
                // Because of the order of the conditions, calls is counted up only for questions
                // about this file.
                if (!asks || call.find("bunch_2_rank_0") == call.npos || calls++ != moment) return;
                streams_->DeleteStream(file);
                was_reached = is_missing = true;
            };
            const Error error = ThrownError(work);
            streams_->OnCall = nullptr;
            streams_->Store(file, bytes);  // it may have been the last call
            return error;
        };
        BackupTimes expected{1, 2, 3};
        // The backup may fail or succeed at such a moment. Either is accepted, as long as chain 2
        // is still there afterwards. Backup() returns its error, so it is thrown again for
        // miss_once() to catch.
        if (miss_once([&] { Common::ThrowIfError(Backup(3, MODE_APPEND_NEW)); })) expected.erase(3);
        ASSERT_EQ(Describe(), DescribeBackups(expected));

        // Brings both outcomes to the same two backups before the deletion is tried.
        if (expected.contains(3)) Delete({3});
        // If the deletion throws, this value stays and passes the check below. If it returns, it
        // must have deleted backup 2 and not have passed over it as already gone.
        BackupTimes deleted{2};
        miss_once([&] { deleted = Delete({2}); });
        EXPECT_EQ(deleted, BackupTimes{2});
    }
}

// A share may miss a file for longer than it takes to ask twice.
TEST_F(SqliteRankedStorage, WaitsForAMissingDatabase) {
    const fs::path archive = folder_.Path() / "archive", elsewhere = folder_.Path() / "elsewhere";
    fs::create_directory(archive);
    fs::path missing;
    // Moves the file out of the folder, after the loop, so that the folder doesn't change while it
    // is listed. The old path is remembered for the way back.
    const auto miss = [&](const std::string& stream) {
        for (const auto& file : fs::directory_iterator(archive))
            if (file.path().string().find(stream) != std::string::npos) missing = file;
        fs::rename(missing, elsewhere);
    };
    // The file returns only when the storage turns to its canceller while it waits. One that gave
    // up at once would go on without the file, and the results below would differ.
    const auto canceller = std::make_shared<WatchedCanceller>([&] {  // while somebody waits
        if (fs::exists(elsewhere)) fs::rename(elsewhere, missing);
    });
    const auto open = [&](uint32_t mode) {
        // Asked at each opening, as the first backup is what creates this file.
        const bool exists = fs::exists(archive / "site.qxf");
        return CreateThreadSafeArchivePlace(
            CreateArchivePlaceOverArchiveDataAccessorFactory(
                OpenFolderLocation(archive)->CreateArchiveData(u"site.qxf"), exists,
                CreateArchiveNullLockFactory(), {})
                ->CreateAccessor()
                ->Open(u"site", mode, {}, canceller, nullptr));
    };
    const auto back_up = [&](const TreeItem& backup) {
        StorageSession session(open(MODE_APPEND_NEW), MODE_APPEND_NEW);
        session.Write(backup);
        session.Commit();
    };
    // Refers to a file of backup 1 from a chain of its own, so chain 1 must not be deleted while
    // this one stays.
    TreeItem second = MakeBackup(2);
    second.Children.push_back(
        {.Uid = {u"more", 0, 2},
         .Children = {{.Uid = {u"Session/file", 0, 1}, .IsReference = true}}});
    back_up(MakeBackup(1));
    back_up(second);

    // With this database away, the storage can't know what backup 2 refers to. It has to wait for
    // it and then keep backup 1, instead of taking a missing file for a lack of references.
    miss("bunch_2_rank_1_meta");
    EXPECT_EQ(StorageSession(open(MODE_MODIFY), MODE_MODIFY).Delete({1}), BackupTimes());
    // The same for the newest main database at the start of a new chain: backup 2 must not drop
    // out of the archive because its file came late.
    miss("bunch_2_rank_0_meta");
    back_up(MakeBackup(3));
    EXPECT_EQ(StorageSession(open(MODE_READ), MODE_READ).Describe(),
              DescribeBackups({MakeBackup(1), second, MakeBackup(3)}));
}

TEST_F(SqliteRankedStorage, DoesWithoutTheNewestMainDatabase) {
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    DeleteFile(u"bunch_2_rank_0");
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1}));
    // The older chain is whole, yet an append doesn't take it up in place of the newest one. It
    // asks for a new chain instead.
    EXPECT_EQ(Backup(3).GetCode(), kFullBackupRequired);
    ASSERT_FALSE(Backup(4, MODE_APPEND_NEW));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 4}));
}

TEST_F(SqliteRankedStorage, NeedsNoStreamOfEmptyBlobs) {
    TreeItem backup{.Uid = SessionUid(1), .Blobs = {{{1, 5}, CreateEmptyBuffer()}}};
    {
        StorageSession session(Open(MODE_APPEND), MODE_APPEND);
        session.Write(backup);
        session.Commit();
    }
    // Leaves open whether a blob of no bytes gets a stream. If it does, the loss of that stream
    // takes nothing away, so the append has to go through.
    if (Open(MODE_READ)->DoesExist(u"bunch_1_rank_5_blob")) LoseStream(u"bunch_1_rank_5_blob");
    EXPECT_FALSE(Backup(2));
}

TEST_F(SqliteRankedStorage, KeepsAChainThatFailsItsCheckOnce) {
    for (const int64_t time : {1, 2, 3}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    const String file = FindFile(u"bunch_3_rank_0");
    const std::string bytes = streams_->Load(file);
    // Cut to half for the steps that follow, then put back. In between, backup 3 can be neither
    // seen nor extended.
    streams_->Store(file, bytes.substr(0, bytes.size() / 2));

    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2}));
    EXPECT_EQ(Backup(4).GetCode(), kFullBackupRequired);
    EXPECT_EQ(Delete({1}), BackupTimes{1});
    streams_->Store(file, bytes);
    // Backup 3 is back as soon as its file is. So the deletion of backup 1 in the meantime neither
    // removed its other streams nor struck it off for good.
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2, 3}));
}

TEST_F(SqliteRankedStorage, NumbersANewChainBehindADamagedOne) {
    ASSERT_FALSE(Backup(1));
    streams_->Store(FindFile(u"bunch_1_rank_0"), "damaged");
    EXPECT_EQ(Backup(2).GetCode(), kFullBackupRequired);
    ASSERT_FALSE(Backup(3, MODE_APPEND_NEW));
    ASSERT_FALSE(Backup(4));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{3, 4}));
    // The number of the damaged chain is not used again, although nothing in that chain can be
    // shown any more. Backup 4 then went on in the second chain.
    EXPECT_EQ(GetDatabases().back(), u"bunch_2_rank_3_meta.sqlite");
}

// ---- Deletions

TEST_F(SqliteRankedStorage, DeletesNoBunchInFavourOfADamagedOne) {
    // The first kind of damage is in the file, below the place. The second is a well written
    // stream whose content is no database, so a checksum alone can't reveal it.
    const auto damage_file = [&] {
        const String file = FindFile(u"bunch_2_rank_0");
        std::string bytes = streams_->Load(file);
        bytes[bytes.size() / 2] ^= 1;
        streams_->Store(file, bytes);
    };
    const auto store_text = [&] {  // with the right checksum
        const auto place = Open(MODE_MODIFY);
        WriteStream(*place->OpenForWrite(u"bunch_2_rank_0_meta.sqlite", STREAM_OLD_FORMAT), "text");
        CommitBackup(*place);
    };
    for (const std::function<void()>& damage : {std::function<void()>(damage_file), {store_text}}) {
        streams_ = std::make_shared<MemoryStreams>();
        for (const int64_t time : {1, 2, 3, 4}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
        damage();
        EXPECT_EQ(Delete({4}), BackupTimes{4});
        // With chain 4 gone, chain 3 is the newest. To delete it would leave the damaged main
        // database of chain 2 as the newest one, so this is refused and nothing is lost. Backup 2
        // still shows, since a newer main database tells of it.
        EXPECT_TRUE(ThrownError([&] { Delete({3}); }));
        EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2, 3}));

        // A newer intact main database takes over, and after that chain 3 can go.
        ASSERT_FALSE(Backup(5, MODE_APPEND_NEW));
        EXPECT_EQ(Delete({3}), BackupTimes{3});
        EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2, 5}));
        // Both go in one deletion, the newest and the damaged one, which leaves the main database
        // of chain 1 to lead the archive.
        EXPECT_EQ(Delete({2, 5}), (BackupTimes{2, 5}));
        EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1}));
        EXPECT_EQ(Delete({1}), BackupTimes{1});
    }
}

TEST_F(SqliteRankedStorage, KeepsAChainThatCanBeReadWithoutALostFile) {
    for (const int64_t time : {1, 2, 3}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    // The newer main databases know backup 1 as well, so it can still be read without its own. It
    // has to outlast the deletion of backup 2 and an append, and can be deleted itself in the end.
    DeleteFile(u"bunch_1_rank_0");
    EXPECT_GT(Open(MODE_READ)->GetSize(), 0u);
    EXPECT_EQ(Delete({2}), BackupTimes{2});
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 3}));
    ASSERT_FALSE(Backup(4));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 3, 4}));
    EXPECT_EQ(Delete({1}), BackupTimes{1});
}

TEST_F(SqliteRankedStorage, TakesNothingOverFromAChainWhoseDeletionBrokeOff) {
    for (const int64_t time : {1, 2, 3}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    // The other streams of chain 3 are still there. A new chain must not list backup 3 on their
    // account, for its deletion had already begun.
    LoseStream(u"bunch_3_rank_0_meta.sqlite");
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2}));
    ASSERT_FALSE(Backup(4, MODE_APPEND_NEW));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2, 4}));

    // What is left of an older one goes with the next backup.
    LoseStream(u"bunch_2_rank_0_meta.sqlite");
    ASSERT_FALSE(Backup(5));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 4, 5}));
    const auto place = Open(MODE_READ);
    for (const String name : {u"bunch_2_rank_1_meta.sqlite", u"bunch_2_rank_2_blob"})
        EXPECT_FALSE(place->DoesExist(name));
}

TEST_F(SqliteRankedStorage, KeepsWhatOthersReferToUntilTheyAreDeleted) {
    ASSERT_FALSE(Backup(1));
    // The second chain refers to a file of the first, so the first can't go alone.
    TreeItem backup = MakeBackup(2);
    backup.Children.push_back(
        {.Uid = {u"more", 0, 2},
         .Children = {{.Uid = {u"Session/file", 0, 1}, .IsReference = true}}});
    {
        StorageSession session(Open(MODE_APPEND_NEW), MODE_APPEND_NEW);
        session.Write(backup);
        session.Commit();
    }
    // With the second chain unreadable, the references in it are unknown. The deletion has to fail
    // as a whole instead of treating the unknown as none.
    streams_->OnCall = [](const std::string& call) {
        if (call.starts_with("Read") && call.find("bunch_2_rank_1_meta") != call.npos)
            throw Common::AddPosixError(Error(Messages::CannotSeekFile), EHOSTDOWN);
    };
    EXPECT_TRUE(ThrownError([&] { Delete({1}); })) << "nobody knows what refers to it";
    // Breaks off a deletion of both chains partway. Since backup 1 is whole afterwards and 2 is
    // gone, the chain that refers was taken first: in the other order a break would leave
    // references without their targets.
    streams_->OnCall = [](const std::string& call) {
        if (call.starts_with("DeleteStream") && call.find("rank_1") != call.npos)
            throw Error(kFullBackupRequired);
    };
    EXPECT_TRUE(ThrownError([&] {
        StorageSession(Open(MODE_MODIFY), MODE_MODIFY).Delete({1, 2});
    }));
    streams_->OnCall = nullptr;
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1}));
}

TEST_F(SqliteRankedStorage, KeepsTheChainThatIsBeingWritten) {
    ASSERT_FALSE(Backup(1));
    ASSERT_FALSE(Backup(2, MODE_APPEND_NEW));
    StorageSession session(Open(MODE_APPEND), MODE_APPEND);
    session.Write(MakeBackup(3));
    // Goes straight to the writer of the open session, with a plan that names chains by number
    // together with their backups.
    const auto remove = [&](const DeletionPlan& plan) {
        return ThrownError([&] { session.GetStorage().Writer->DeleteBackups(plan, nullptr); });
    };
    // Chain 2 is just being written, so the whole plan is refused. Backup 1, which could have
    // gone, is still there, as the next line shows.
    EXPECT_EQ(remove({{1, {1}}, {2, {2}}}).GetCode(), 0x1650016u);
    EXPECT_EQ(session.GetResolver()->GetRoot()->GetChild(SessionUid(1))->GetUid(), SessionUid(1));
    // A chain that doesn't exist is no error, and chain 1 is deleted. The session can go on
    // writing afterwards.
    EXPECT_FALSE(remove({{1, {1}}, {7, {7}}}));
    session.Write(MakeBackup(4));
    session.Commit();
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2, 3, 4}));
}

TEST_F(SqliteRankedStorage, BeginsABackupWhileTheNewestChainIsDeleted) {
    struct SlowPlace final : ArchivePlaceDelegate {
        using ArchivePlaceDelegate::ArchivePlaceDelegate;
        void Delete(const String& name) override {
            ArchivePlaceDelegate::Delete(name);
            // The callback is taken out before it runs, so it runs once, after the first stream is
            // gone and before the others are.
            if (const auto on_first = std::exchange(OnFirst, nullptr)) on_first();
        }
        std::function<void()> OnFirst;
    };
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    const auto place = std::make_shared<SlowPlace>(Open(MODE_APPEND));
    StorageSession session(place, MODE_APPEND);
    const auto writer = session.GetStorage().Writer;
    std::future<std::shared_ptr<ItemWriter>> opening;
    place->OnFirst = [&] {
        // Opens a backup from another thread while the deletion in this one is halfway. The newest
        // chain, which an append would normally join, is the one that is disappearing.
        opening = std::async(std::launch::async,
                             [&] { return writer->OpenRoot({}, session.GetResolver()); });
        // A limited wait on purpose: OpenRoot() may itself have to wait until the deletion is
        // over, and the deletion can't go on before this callback returns. Waiting for the result
        // here could block both forever.
        opening.wait_for(std::chrono::milliseconds(200));
    };
    writer->DeleteBackups({{2, {2}}}, nullptr);
    // By now the deletion has ended, so the writer can finish opening. Backup 3 has to end up
    // where it can be read, not in the chain that was deleted.
    const auto root = opening.get();
    WriteItem(*root->CreateChild(0, SessionUid(3)), MakeBackup(3));
    root->Close();
    session.Commit();
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 3}));
}

TEST_F(SqliteRankedStorage, RefusesABackupWhoseReferencesAreDeletedMeanwhile) {
    for (const int64_t referenced : {1, 2}) {
        streams_ = std::make_shared<MemoryStreams>();
        for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
        StorageSession session(Open(MODE_APPEND_NEW), MODE_APPEND_NEW);
        const auto root = session.GetStorage().Writer->OpenRoot({}, session.GetResolver());
        const auto backup = root->CreateChild(0, SessionUid(3));
        const auto folder = backup->CreateChild(1, {u"folder"});
        // The reference is made while its target still exists. Nothing of the new backup is
        // committed when the deletion comes.
        folder->AddChildReference({u"Session/file", 0, referenced});
        // An unfinished backup doesn't hold back the deletion. In return its commit fails if it
        // refers to what was deleted; with a reference to backup 2 it succeeds.
        EXPECT_EQ(session.Delete({1}), BackupTimes{1});
        for (const auto& item : {folder, backup, root}) item->Close();
        EXPECT_EQ(ThrownError([&] { session.Commit(); }).GetCode(),
                  referenced == 1 ? 0x165000C : 0);
    }
}

// As a client has them who remembers an earlier session.
TEST_F(SqliteRankedStorage, RefusesReferencesToBackupsThatAreGone) {
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW));
    EXPECT_EQ(Delete({1}), BackupTimes{1});
    TreeItem backup = MakeBackup(3);
    const auto write = [&](int64_t referenced) {
        // Adds to the backup that the lambda shares with the test, which is why a new one is put
        // there before the second call.
        backup.Children.push_back({.Uid = {u"Session/file", 0, referenced}, .IsReference = true});
        return ThrownError([&] {
            StorageSession session(Open(MODE_APPEND_NEW), MODE_APPEND_NEW);
            session.Write(MakeBackup(4));
            // Written as the second backup of its session, so that looking at the first one alone
            // would miss the bad reference.
            session.Write(backup);
            session.Commit();
        });
    };
    EXPECT_FALSE(write(2));
    backup = MakeBackup(5);
    EXPECT_EQ(write(1).GetCode(), 0x165000Cu);
}

// ---- Wrong clocks

// One that goes back twice leaves times that fit both chains: the first two histories have the same
// main database.
TEST_F(SqliteRankedStorage, FindsTheChainsOfBackupsWhateverTheClockWas) {
    // Each inner list is a chain, with its times in the order of writing. The first two histories
    // both write 10, 40, 30, 20, 50 and differ only in where the second chain begins: at 30 in
    // one, at 20 in the other.
    const std::vector<std::vector<int64_t>> histories[] = {
        {{10, 40}, {30, 20, 50}},
        {{10, 40, 30}, {20, 50}},
        {{10, 40, 35, 30}, {25, 20, 50}, {15, 48, 45}},
    };
    for (const auto& history : histories)
        for (size_t deleted = 0; deleted <= history.size(); ++deleted) {
            SCOPED_TRACE(testing::Message() << &history - histories << " " << deleted);
            streams_ = std::make_shared<MemoryStreams>();
            std::vector<TreeItem> backups;
            BackupTimes chain;
            for (size_t i = 0; i < history.size(); ++i)
                for (const int64_t time : history[i]) {
                    TreeItem backup = MakeBackup(time);
                    const int64_t first = history[i].front();
                    // Applies to 35 and 45, while 25 and 15 begin their chains and stay complete.
                    // Such a backup has nothing but a reference to the first of its chain, so the
                    // other databases can't help to find where it belongs.
                    if (time != first && time % 10 == 5) {  // has all in the main database
                        backup.Properties.erase(1);
                        backup.Children = {
                            {.Uid = {u"Session/file", 0, first}, .IsReference = true}};
                    }
                    const uint32_t mode = time == first ? MODE_APPEND_NEW : MODE_APPEND;
                    StorageSession session(Open(mode), mode);
                    session.Write(backup);
                    session.Commit();
                    if (i == deleted)
                        chain.insert(time);
                    else
                        backups.push_back(backup);
                }
            EXPECT_EQ(Delete(chain), chain);
            EXPECT_EQ(Describe(), DescribeBackups(backups));
            ASSERT_FALSE(Backup(60));  // forgets what was deleted
            backups.push_back(MakeBackup(60));
            EXPECT_EQ(Describe(), DescribeBackups(backups));
        }
}

TEST_F(SqliteRankedStorage, TakesTheTimeOfADeletedBackup) {
    for (const int64_t time : {10, 40, 25}) ASSERT_FALSE(Backup(time));
    ASSERT_FALSE(Backup(60, MODE_APPEND_NEW));
    EXPECT_EQ(Delete({10, 25, 40}), BackupTimes({10, 25, 40}));
    // Joins the chain of backup 60, though its time is earlier than that one. It must not be taken
    // for the deleted 25, nor sorted into the chain that is gone.
    ASSERT_FALSE(Backup(25));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{25, 60}));
}

// ---- Versions and protection

TEST_F(SqliteRankedStorage, StoresNamesAsTheArchiveBegan) {
    const auto get_options = [](uint64_t version) {
        return PropertyTree{{"DesiredArchiveVersion", version}};
    };
    for (const uint64_t version : {2, 3}) {
        streams_ = std::make_shared<MemoryStreams>();
        ASSERT_FALSE(Backup(1, MODE_APPEND, {}, get_options(version)));
        // 5 - version swaps 2 and 3, so the second backup asks for the version the archive did not
        // begin with. The third asks for none.
        ASSERT_FALSE(Backup(2, MODE_APPEND, {}, get_options(5 - version)));
        ASSERT_FALSE(Backup(3, MODE_APPEND_NEW));
        EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2, 3}));
        // The table exists in the second chain only if the archive began with version 3: what the
        // second backup asked for changes nothing.
        EXPECT_EQ(Query(u"bunch_2_rank_0_meta.sqlite",
                        "SELECT count(*) FROM sqlite_master WHERE name='propertyEncoding'"),
                  version == 2 ? "0\n" : "1\n");
    }
    // One more than 32 bits can hold; cut to that size it would become 0. It has to be refused
    // instead.
    EXPECT_EQ(Backup(4, MODE_APPEND, {}, get_options(uint64_t{1} << 32)).GetCode(), 0x15D0034u);
}

TEST_F(SqliteRankedStorage, BeginsWithTheVersionOfItsClient) {
    for (const uint32_t version : {2, 7}) {
        ArchiveOpenParameters parameters;
        parameters.AuxiliaryVersion = version;
        streams_ = std::make_shared<MemoryStreams>();
        // Opens a session without writing anything. The first call below thus also shows that
        // opening one doesn't settle the version; the first backup does.
        const auto get_version = [&] {
            return StorageSession(Open(MODE_APPEND), MODE_APPEND, parameters)
                .GetStorage()
                .Reader->GetArchiveVersion(nullptr);
        };
        EXPECT_EQ(get_version(), std::nullopt);  // or the session would ask for that one
        ASSERT_FALSE(Backup(1, MODE_APPEND, parameters));
        EXPECT_EQ(get_version(), version);
    }
}

TEST_F(SqliteRankedStorage, GoesOnWithTheNumbersOfStoredNames) {
    ASSERT_FALSE(Backup(1));
    {
        StorageSession session(Open(MODE_APPEND), MODE_APPEND);
        // Starts without any knowledge of the archive, unlike the session's own resolver. The
        // writer therefore has to go on from the numbers that are stored, or the names of backup 2
        // would get mixed up with those of backup 1.
        const auto new_encoder =
            std::make_shared<LinkResolver>(std::make_shared<ItemByUidFinder>());
        const auto root = session.GetStorage().Writer->OpenRoot({}, new_encoder);
        WriteItem(*root->CreateChild(0, SessionUid(2)), MakeBackup(2));
        root->Close();
        session.Commit();
    }
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2}));
}

TEST_F(SqliteRankedStorage, EncryptsAllBunchesOrNone) {
    const ArchiveOpenParameters with_password = WithPassword(u"secret");
    ASSERT_FALSE(Backup(1, MODE_APPEND, with_password));
    LoseStream(u"bunch_1_rank_0_meta.sqlite");  // empty streams can be read, too
    ASSERT_FALSE(Backup(2, MODE_APPEND, with_password));
    EXPECT_EQ(Describe(with_password), DescribeBackups(BackupTimes{2}));
    // Backups made by MakeBackup() have an item of this name, which must not be legible in the
    // stored bytes.
    EXPECT_EQ(ReadStream(*Open(MODE_READ), u"bunch_1_rank_1_meta.sqlite").find("file"),
              std::string::npos);
    // Without the password, an archive that is encrypted takes no backup.
    EXPECT_EQ(Backup(3).GetCode(), 0x15E001Fu);

    streams_ = std::make_shared<MemoryStreams>();
    ASSERT_FALSE(Backup(1));
    ASSERT_FALSE(Backup(2, MODE_APPEND_NEW));
    // The reverse case: a plain archive accepts no encrypted chain, not even as a new one. A
    // deletion with the same parameters is allowed, because it adds no data.
    EXPECT_EQ(Backup(3, MODE_APPEND_NEW, with_password).GetCode(), 0x15D0016u);
    EXPECT_EQ(Delete({1}, with_password), BackupTimes{1});
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2}));

    // Who asks for a password without a cipher goes on in the archive, but begins none like it.
    ArchiveOpenParameters without_cipher = with_password;
    without_cipher.WriteOptions->ArchiveProtection.Algorithm = 0;
    ASSERT_FALSE(Backup(3, MODE_APPEND_NEW, without_cipher));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2, 3}));
    streams_ = std::make_shared<MemoryStreams>();
    ASSERT_FALSE(Backup(1, MODE_APPEND, without_cipher));
    EXPECT_EQ(ReadStream(*Open(MODE_READ), u"bunch_1_rank_1_meta.sqlite").find("file"),
              std::string::npos);
    EXPECT_EQ(Describe(with_password), DescribeBackups(BackupTimes{1}));
}

TEST_F(SqliteRankedStorage, TakesNoMistypedPassword) {
    constexpr uint32_t kWrongPassword = 0x4002F;
    const ArchiveOpenParameters right = WithPassword(u"secret"), wrong = WithPassword(u"sercet");
    ASSERT_FALSE(Backup(1, MODE_APPEND, right));
    // A new chain is refused as well, or the archive would end up with two passwords.
    for (const uint32_t mode : {MODE_APPEND, MODE_APPEND_NEW})
        EXPECT_TRUE(Backup(2, mode, wrong).FindByCode(kWrongPassword));
    EXPECT_TRUE(ThrownError([&] { Delete({1}, wrong); }).FindByCode(kWrongPassword));

    // Only the main database can still be read. That does not suffice to check the password, and
    // so the backup fails instead of trusting it.
    streams_->OnCall = [](const std::string& call) {
        if (call.starts_with("Read") && call.find("_meta") != call.npos &&
            call.find("rank_0") == call.npos)
            throw Error(Messages::CannotReadFile);
    };
    EXPECT_TRUE(Backup(2, MODE_APPEND_NEW, wrong)) << "it can't be checked now";
    streams_->OnCall = nullptr;

    // Damage is no wrong password.
    std::map<String, std::string> databases;
    // Damages the metadata of the other three ranks, keeping the intact bytes for later.
    for (const String stream : {u"bunch_1_rank_1", u"bunch_1_rank_2", u"bunch_1_rank_3"}) {
        const String file = FindFile(stream + u"_meta");
        std::string bytes = databases[file] = streams_->Load(file);
        // Searched from the back, as the last place with these bytes is the one in question. The
        // bit that is flipped lies 50 bytes before it.
        const size_t trailer_end = bytes.rfind("\xC6\xEB\x42\xF7");
        ASSERT_NE(trailer_end, bytes.npos);
        bytes[trailer_end - 50] ^= 1;
        streams_->Store(file, bytes);
    }
    // With all three damaged, nothing is left that could contradict the password, so the backup
    // goes through. Chain 2 now has a different password from chain 1.
    ASSERT_FALSE(Backup(2, MODE_APPEND_NEW, wrong));
    for (const auto& [file, bytes] : databases) streams_->Store(file, bytes);

    // An archive may have such a chain from earlier. It keeps none that it can't refer to.
    ASSERT_FALSE(Backup(3, MODE_APPEND_NEW, right));
    // The wrong password can't open the third chain, so what that one refers to is unknown and
    // nothing is deleted. With the right one backup 1 goes, although then it is chain 2 that can't
    // be read.
    EXPECT_EQ(Delete({1}, wrong), BackupTimes()) << "the third may need it";
    EXPECT_EQ(Delete({1}, right), BackupTimes{1});
    EXPECT_EQ(Delete({2}, right), BackupTimes{2});
}

TEST_F(SqliteRankedStorage, DoesWithoutAProtectedChainThatCannotBeRead) {
    const ArchiveOpenParameters right = WithPassword(u"secret");
    for (const int64_t time : {1, 2}) ASSERT_FALSE(Backup(time, MODE_APPEND_NEW, right));
    const String file = FindFile(u"bunch_2_rank_1_meta");
    const std::string bytes = streams_->Load(file);
    // Here the position just behind the signature, so a distance of 1 hits its last byte.
    const size_t trailer_end = bytes.rfind("\xC6\xEB\x42\xF7") + 4;
    for (const size_t distance : {1, 37}) {  // the signature, and the size of the key record
        SCOPED_TRACE(distance);
        std::string damaged = bytes;
        damaged[trailer_end - distance] ^= 0x40;
        streams_->Store(file, damaged);
        const StorageSession session(Open(MODE_MODIFY), MODE_MODIFY, right);
        const DeletionPlan plan{{1, {1}}};
        // Chain 2 can't be opened, and still it doesn't keep chain 1 from being deleted.
        EXPECT_EQ(session.GetStorage().Reader->KeepFullyCoveredChains(plan), plan);
    }
    streams_->Store(file, bytes);

    // Fails the reads of the second chain except for its main database. The wrong password still
    // has to be found out, for which chain 1 is left; the right one may begin a third chain.
    streams_->OnCall = [](const std::string& call) {
        if (call.starts_with("Read") && call.find("bunch_2") != call.npos &&
            call.find("rank_0") == call.npos)
            throw Common::AddPosixError(Error(Messages::CannotReadFile), EIO);
    };
    EXPECT_TRUE(Backup(3, MODE_APPEND_NEW, WithPassword(u"sercet")));
    EXPECT_FALSE(Backup(3, MODE_APPEND_NEW, right));
    EXPECT_EQ(Delete({2, 3}, right), (BackupTimes{2, 3}));
    EXPECT_EQ(Describe(right), DescribeBackups(BackupTimes{1}));
}

// One database serves all bunches, and a property has its name.
class SqliteRankedStorageLayout1 : public SqliteRankedStorage {
protected:
    // Builds two chains in the present layout and then turns them into the older one. The main
    // database of the newest chain can serve for both, since it tells of the earlier chain, too.
    void MakeArchive(uint64_t archive_version) {
        const PropertyTree options{{"DesiredArchiveVersion", archive_version}};
        ASSERT_FALSE(Backup(1, MODE_APPEND, {}, options));
        ASSERT_FALSE(Backup(2, MODE_APPEND_NEW));
        const auto place = Open(MODE_MODIFY);
        // Read into memory first, because the stream is deleted below.
        const std::string database = ReadStream(*place, u"bunch_2_rank_0_meta.sqlite");
        WriteStream(*place->OpenForWrite(u"metadata.sqlite", STREAM_OLD_FORMAT), database);
        place->Delete(u"bunch_1_rank_0_meta.sqlite");
        place->Delete(u"bunch_2_rank_0_meta.sqlite");
        // These two properties belong to the newer layout. They have to go, or the storage would
        // not take the archive for an old one.
        place->RemoveStorageProperty(u"SqliteRanked.chains");
        place->RemoveStorageProperty(u"SqliteRanked.version");
        place->SetStorageProperty(u"SqliteRanked.meta", u"metadata.sqlite");
        CommitBackup(*place);
    }
};

TEST_F(SqliteRankedStorageLayout1, IsReadAndCarriedOver) {
    for (const uint64_t archive_version : {2, 8})
        for (const uint32_t mode : {MODE_APPEND, MODE_APPEND_NEW}) {
            SCOPED_TRACE(testing::Message() << archive_version << " " << mode);
            streams_ = std::make_shared<MemoryStreams>();
            MakeArchive(archive_version);
            // Reading needs no conversion. The backup that follows brings the archive to the newer
            // layout, whether it goes on with a chain or begins one, and keeps the earlier
            // backups.
            EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2}));
            ASSERT_FALSE(Backup(3, mode));
            EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2, 3}));
            EXPECT_FALSE(Open(MODE_READ)->FindStorageProperty(u"SqliteRanked.meta"));
            EXPECT_EQ(Open(MODE_READ)->FindStorageProperty(u"SqliteRanked.version"), u"2");
        }
}

TEST_F(SqliteRankedStorageLayout1, IsLeftAsItIsByADeletion) {
    MakeArchive(8);
    streams_->FillAfter(0);
    // No commit follows, and yet backup 1 is gone afterwards.
    EXPECT_EQ(StorageSession(Open(MODE_MODIFY), MODE_MODIFY).Delete({1}), BackupTimes{1});
    streams_->Restart();
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2}));
    EXPECT_EQ(Delete({1}), BackupTimes());  // and the metadata is as new
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2}));
    // Unlike a backup, a deletion does not carry the archive over to the newer layout.
    for (const String property : {u"SqliteRanked.version", u"SqliteRanked.chains"})
        EXPECT_FALSE(Open(MODE_READ)->FindStorageProperty(property));
    ASSERT_FALSE(Backup(3));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{2, 3}));
}

TEST_F(SqliteRankedStorageLayout1, NeedsTheNameOfItsDatabase) {
    MakeArchive(8);
    {
        // The block closes this place before the sessions below open theirs.
        const auto place = Open(MODE_MODIFY);
        place->RemoveStorageProperty(u"SqliteRanked.meta");
        // This version calls for a database that a property names, and that property has just been
        // removed. The modes that write then fail on opening, instead of going on as if the
        // archive were empty.
        place->SetStorageProperty(u"SqliteRanked.version", u"1");
        place->Commit({}, true);
    }
    for (const uint32_t mode : {MODE_APPEND, MODE_APPEND_NEW, MODE_MODIFY})
        EXPECT_EQ(ThrownError([&] { StorageSession(Open(mode), mode); }).GetCode(), 0xAC0001u);
}

TEST_F(SqliteRankedStorageLayout1, HidesABunchThatIsGone) {
    MakeArchive(8);
    // The shared database still lists backup 2, whose data is now incomplete. The conversion that
    // comes with the next backup must leave it out.
    LoseStream(u"bunch_2_rank_1_meta.sqlite");
    ASSERT_FALSE(Backup(3, MODE_APPEND_NEW));
    EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 3}));
}

TEST_F(SqliteRankedStorageLayout1, LeadsToNoOtherFile) {
    struct PlaceWithAnyStream final : ArchivePlaceDelegate {
        using ArchivePlaceDelegate::ArchivePlaceDelegate;
        // Claims that any stream exists, so that a refusal can't come from a missing file but has
        // to come from the name itself.
        bool DoesExist(const String&) override { return true; }
    };
    const auto place = std::make_shared<PlaceWithAnyStream>(Open(MODE_MODIFY));
    // Names with separators or a parent folder would lead out of the archive, and SQLite can read
    // a name that begins with "file:" as a URI, in which %2F stands for a slash.
    for (const String name : {u"../site", u"a/b", u"..", u"file:%2Fetc%2Fpasswd?vfs=unix"}) {
        SCOPED_TRACE(Common::Utf8FromUtf16(name));
        place->SetStorageProperty(u"SqliteRanked.meta", name);
        for (const uint32_t mode : {MODE_READ, MODE_APPEND, MODE_MODIFY})
            EXPECT_TRUE(ThrownError([&] { OpenSqliteRankedStorage(place, mode, {}); })) << mode;
    }
}

// ---- Several at once

TEST_F(SqliteRankedStorage, IsReadWhileItIsWritten) {
    ASSERT_FALSE(Backup(1));
    ASSERT_FALSE(Backup(2, MODE_APPEND_NEW));
    StorageSession session(Open(MODE_APPEND), MODE_APPEND);
    std::atomic<bool> is_written = false;
    std::vector<std::future<void>> readers;
    for (int i = 0; i < 3; ++i)
        readers.push_back(std::async(std::launch::async, [&] {
            // Runs at least once, so each reader has read something even if the writing ends
            // before its thread starts.
            do {
                // In the session that writes, and in one of its own.
                const auto root = session.GetResolver()->GetRoot();
                for (const int64_t time : {1, 2})
                    EXPECT_NE(DescribeItem(*root->GetChild(SessionUid(time))).find("file"),
                              std::string::npos);
                // Backup 3 must not show up here, however much of it is written, since it is not
                // yet committed.
                EXPECT_EQ(Describe(), DescribeBackups(BackupTimes{1, 2}));
            } while (!is_written);
        }));
    TreeItem backup = MakeBackup(3);
    // A thousand items keep the writer busy while the others read. With i / 10 as the name, ten
    // items in a row share a property name, which makes a hundred names.
    for (int i = 0; i < 1000; ++i)
        backup.Children.push_back({.Uid = {Common::ToUtf16String(i), 0, 3},
                                   .Properties = {{0, {{std::to_string(i / 10), uint64_t(i)}}}}});
    session.Write(backup);
    is_written = true;
    // Has to come before the commit, for a reader that was still running after it would find three
    // backups and fail. get() also passes on an exception from the reader's thread.
    for (auto& reader : readers) reader.get();
    session.Commit();
    EXPECT_EQ(Describe(), DescribeBackups({MakeBackup(1), MakeBackup(2), backup}));
}

}  // namespace
}  // namespace VizOdiziv
