/*
 * Checks how backups are matched with bunches by their times, and what goes when bunches are
 * deleted. Write fills the tables of a main database in memory from a History, and Read turns the
 * result of ReadBackups back into one, so most tests compare what comes out with what went in. The
 * items do not record their bunch, which has to be worked out from the times of the bunches even
 * where clocks ran wrong. The last test works with streams in a place and watches the order in
 * which they are deleted.
 */
#include "archive/storages/ranked/bunches.h"

#include <gtest/gtest.h>

#include "archive/places/stream_names.h"
#include "archive/storages/ranked/db/command.h"
#include "archive/storages/ranked/schema.h"
#include "archive/storages/ranked/vfs_over_place.h"
#include "core/file/checked_operations.h"
#include "support/memory_place.h"

namespace VizOdiziv {
namespace {

using Common::String;

// The times of backups by their bunches, in the order in which they are written.
using History = std::vector<std::pair<uint64_t, std::vector<int64_t>>>;

class BunchesTest : public testing::Test {
protected:
    BunchesTest() {
        CreateBunchesTables(main);
        CreateMainItemTables(main);
        CreateMainArchiveTables(main, 8);
    }

    // The bunch is inserted anew for each of its times, so inserting one that exists must do no
    // harm. Each item gets one attribute, which lets a test compare the two counts after a
    // deletion.
    void Write(const History& history) {
        const auto add_item =
            main.CreateCommand("INSERT INTO {0}.items VALUES (NULL,258,-2147483647,?,'Session')");
        const auto add_attribute =
            main.CreateCommand("INSERT INTO {0}.attributes VALUES (?,0,258,1,0,x'00')");
        for (const auto& [bunch, times] : history)
            for (const int64_t time : times) {
                InsertBunch(main, bunch);
                add_item->ExecuteNonQuery(time);
                add_attribute->ExecuteNonQuery(main.GetConnection()->GetLastInsertedId());
                UpdateBunchTimes(main, bunch, time, time);
            }
    }

    // Only neighbours of the same bunch are joined. If the backups of a bunch came back in two
    // pieces, it would appear twice and the comparison would fail, so the order is checked along
    // with the matching.
    History Read() {
        History history;
        for (const BackupRecord& backup : ReadBackups(main, bunches)) {
            EXPECT_TRUE(IsSessionItemUid(backup.Uid));
            EXPECT_EQ(backup.Rank, 258);
            if (history.empty() || history.back().first != backup.Bunch)
                history.push_back({backup.Bunch, {}});
            history.back().second.push_back(backup.Uid.BackupTime);
        }
        return history;
    }

    int Count(const char* table) {
        const auto command =
            main.CreateCommand((std::string("SELECT count(*) FROM {0}.") + table).c_str());
        return command->ExecuteQuery().GetInt32(0);
    }

    Data::Database main = Data::OpenReadWriteDatabase(u":memory:");

private:
    // Without databases, so only the times tell.
    const std::shared_ptr<ArchivePlace> place_ =
        OpenMemoryPlace(std::make_shared<MemoryStreams>(), MODE_APPEND);

protected:
    // Members are initialized in the order of their declaration, so this has to stand below main
    // and place_, which it is built from.
    BunchProvider bunches{place_, CreateVfsOverPlace(place_), main};
};

constexpr int64_t kFirstTime = std::numeric_limits<int64_t>::min();
constexpr int64_t kLastTime = std::numeric_limits<int64_t>::max();

// In most of these histories the times of bunches overlap, so a time alone does not settle the
// bunch. With 10 and 99 in bunch 1 and 11 and 12 in bunch 2, the time 11 lies between those of
// bunch 1 and still has to be given to bunch 2. Where several bunches hold the same time, each
// must get back its own backup.
const std::pair<const char*, History> kHistories[] = {
    {"none", {}},
    {"the clock is right", {{1, {10, 11, 12}}, {2, {13}}, {7, {14, 15}}}},
    {"two bunches share a time", {{1, {10, 11}}, {2, {11, 12}}, {3, {12}}}},
    {"the clock stands still", {{1, {10}}, {2, {10}}, {3, {10}}}},
    {"the last one is of the future", {{1, {10, 99}}, {2, {11, 12}}, {3, {13}}}},
    {"the first one is of the future", {{1, {99, 11, 12}}, {2, {13, 14}}, {3, {15}}}},
    {"one between them is of the future", {{1, {10}}, {2, {11, 99, 12, 13}}, {3, {14, 15}}}},
    {"one is of the past", {{1, {10, 11}}, {2, {12, 1, 13}}, {3, {14}}}},
    {"a bunch begins in the past", {{1, {10, 11}}, {2, {1, 12, 13}}, {3, {14}}}},
    {"each lies within the one before", {{1, {10, 99}}, {2, {11, 98}}, {3, {12, 97}}}},
    {"the greatest times", {{1, {kFirstTime, kLastTime}}, {2, {0, kLastTime}}, {3, {5}}}},
};

TEST_F(BunchesTest, TellWhichBackupsTheyHold) {
    for (const auto& [what, history] : kHistories) {
        main.ExecuteStatement("DELETE FROM {0}.items");
        main.ExecuteStatement("DELETE FROM {0}.bunches");
        Write(history);
        EXPECT_EQ(Read(), history) << what;
    }
}

TEST_F(BunchesTest, AreDeletedWithTheirOwnBackupsOnly) {
    for (const auto& [what, history] : kHistories)
        for (size_t deleted = 0; deleted < history.size(); ++deleted) {
            // The tables are filled again for each bunch to delete, as the deletion before has
            // changed them.
            main.ExecuteStatement("DELETE FROM {0}.items");
            main.ExecuteStatement("DELETE FROM {0}.attributes");
            main.ExecuteStatement("DELETE FROM {0}.bunches");
            Write(history);
            for (const auto& [bunch, times] : history) AddBlobRanks(main, bunch, {1, 3});

            // There is no bunch 1000, and asking for its deletion must neither fail nor affect the
            // others.
            DeleteBunchRecords(main, ReadBackups(main, bunches), {history[deleted].first, 1000});
            History rest = history;
            rest.erase(rest.begin() + deleted);
            EXPECT_EQ(Read(), rest) << what << ", without " << deleted;
            // Each item was written with one attribute, so equal counts mean that the attributes
            // of deleted items are gone as well.
            EXPECT_EQ(Count("attributes"), Count("items"));
            // Each bunch was given the two ranks 1 and 3, so with one of three bunches deleted 4
            // rows remain.
            EXPECT_EQ(Count("blobRanks"), 2 * rest.size());
            EXPECT_EQ(ReadBunchNumbers(main).size(), rest.size());
        }
}

// Such as one that is being written.
TEST_F(BunchesTest, BackupsOfNoBunchAreLeftOut) {
    // Without its row, bunch 2 leaves the times 13 and 15 between 12 and 16, where they must not
    // be added to a neighbour. Bunch 4 has a row but no backup, and must not show up either.
    Write({{1, {10, 12}}, {2, {13, 15}}, {3, {16}}});
    main.ExecuteStatement("DELETE FROM {0}.bunches WHERE bunchId=2");
    InsertBunch(main, 4);
    main.ExecuteStatement("INSERT INTO {0}.items VALUES (NULL,0,4,17,'Session')");
    EXPECT_EQ(Read(), History({{1, {10, 12}}, {3, {16}}}));
}

TEST_F(BunchesTest, WithTimesThatAreNoNumbersAreLeftOut) {
    Write({{1, {10, 11}}, {2, {12, 13}}});
    // SQLite can keep a text in a column meant for numbers. Such a bunch is passed over without an
    // error, and the other one is still read.
    main.ExecuteStatement("UPDATE {0}.bunches SET lastTime='x' WHERE bunchId=2");
    EXPECT_EQ(Read(), (History{{1, {10, 11}}}));
}

// Whatever is made up of both, it takes no work that grows with their product.
TEST_F(BunchesTest, ManyWithoutBackupsTakeNoTime) {
    // Bunch i has the times 4i and 4i+1, and item i has 4i+2. Bunch 1 thus covers 4 to 5 and bunch
    // 2 begins at 8, so the item at 6 falls between them, as do the others. Comparing each item
    // with each bunch would take 50000 * 50000, or 2.5 billion, steps, which the time limit is
    // there to notice.
    main.ExecuteStatement(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<50000) "
        "INSERT INTO {0}.bunches SELECT i, 4*i, 4*i+1 FROM n");
    main.ExecuteStatement(
        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<50000) "
        "INSERT INTO {0}.items SELECT i, 0, 1, 4*i+2, 'Session' FROM n");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(Read(), History());
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
}

TEST_F(BunchesTest, LoseTheirMainDatabaseFirst) {
    // Declared before the streams, so that it outlives the callback that refers to it.
    std::vector<std::string> deleted;
    const auto streams = std::make_shared<MemoryStreams>();
    const auto place = OpenMemoryPlace(streams, MODE_APPEND);
    Write({{1, {10}}, {2, {11}}});
    AddBlobRanks(main, 1, {5, 2});
    // Rank 2 is given twice, but its stream must be deleted only once.
    AddBlobRanks(main, 1, {2, 3});  // which has no stream
    const auto write = [&](const String& name) {
        const auto file = place->OpenForWrite(name, STREAM_OLD_FORMAT);
        Common::CheckedWrite(*file, "x", 1);
        Common::CheckedFlush(*file);
    };
    for (const uint64_t bunch : {1, 2}) {
        for (const uint32_t rank : {0, 1, 3}) write(GetRankMetaStreamName(bunch, rank));
        for (const uint32_t rank : {2, 5})
            write(GetBunchStreamName(bunch, GetRankBlobStreamName(rank)));
    }

    streams->OnCall = [&](const std::string& call) {
        const size_t begin = call.find("bunch_");
        // Keeps the part from "bunch_" up to the last underscore, so that the expected names do
        // not depend on what follows it.
        if (call.starts_with("DeleteStream") && begin != call.npos)
            deleted.push_back(call.substr(begin, call.rfind('_') - begin));
    };
    DeleteBunches(*place, main, ReadBackups(main, bunches), {1});
    // The database of rank 0 goes first, then those of the other ranks, and the blobs last in
    // ascending order, although rank 5 was added before rank 2.
    EXPECT_EQ(deleted,
              std::vector<std::string>({"bunch_1_rank_0_meta.sqlite", "bunch_1_rank_1_meta.sqlite",
                                        "bunch_1_rank_3_meta.sqlite", "bunch_1_rank_2_blob",
                                        "bunch_1_rank_5_blob"}));
    EXPECT_FALSE(BunchFileExists(*place, 1));
    EXPECT_TRUE(BunchFileExists(*place, 2));
    EXPECT_EQ(Read(), History({{2, {11}}}));
}

}  // namespace
}  // namespace VizOdiziv
