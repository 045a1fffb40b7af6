/*
 * Checks how the provider opens, shares, drops and stores the databases and blobs of bunches. A
 * bunch taken for writing works on local copies, which the mirroring engine stores in the place
 * only after the bunch has been released; from then on readers get what is stored. Bunches opened
 * for reading are kept up to a limit, and the one used longest ago goes first. The fixture joins
 * place, engine, main database and provider, which is declared last because it is built from the
 * others.
 */
#include "archive/storages/ranked/bunch_provider.h"

#include <gtest/gtest.h>

#include "archive/places/stream_names.h"
#include "archive/storages/ranked/item_reader.h"
#include "archive/storages/ranked/schema.h"
#include "archive/storages/ranked/vfs_over_place.h"
#include "support/blocked_call.h"
#include "support/memory_place.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

class Bunches : public testing::Test {
protected:
    static int CountRows(const Data::Database& database) {
        return database.CreateCommand("SELECT COUNT(*) FROM {0}.t")->ExecuteQuery().GetInt32(0);
    }

    const std::shared_ptr<ArchivePlace> place_ =
        OpenMemoryPlace(std::make_shared<MemoryStreams>(), MODE_APPEND);
    const std::shared_ptr<FileMirroringEngine> engine_ =
        std::make_shared<FileMirroringEngine>(place_);
    const Data::Database main_database_ = Data::OpenReadWriteDatabase(u":memory:");
    BunchProvider provider_{place_, CreateVfsOverPlace(place_), main_database_, engine_};
};

TEST_F(Bunches, StayOpenWhileTheyAreAmongTheLast) {
    const auto get = [&](uint64_t bunch) { return provider_.GetBunch(bunch).Databases; };
    // Both pointers are held to the end, so no new object can get an old address and comparing
    // them is meaningful.
    const auto first = get(1), second = get(2);
    for (uint64_t bunch = 3; bunch <= BunchProvider::kMaxOpenBunches; ++bunch) get(bunch);
    // This makes bunch 1 the latest in use, so bunch 2 has to make room for the one beyond the
    // limit.
    EXPECT_EQ(get(1), first);
    get(BunchProvider::kMaxOpenBunches + 1);
    EXPECT_EQ(get(1), first);
    EXPECT_NE(get(2), second);
    provider_.ReleaseWritableBunch(1);  // as before its deletion
    EXPECT_NE(get(1), first);
    // Whoever still holds databases that the provider has dropped can go on using them.
    EXPECT_EQ(first->GetDatabase(0).GetConnection(), main_database_.GetConnection());
}

// A session keeps thousands of folders, each perhaps in a chain of its own.
TEST_F(Bunches, AreNotKeptOpenByReadersOfTheirItems) {
    CreateBunchRankTables(*provider_.GetWritableBunch(1).Databases, 5);
    provider_.ReleaseAllWritableBunches();
    engine_->UploadAll();
    // The pointer to the provider has no owner, as the provider is a member of the fixture and
    // must not be deleted through it.
    const BunchItems items({std::shared_ptr<void>(), &provider_}, 1, nullptr, 5);
    const auto read = [&] { return items.GetDatabase(1)->ReadChildren({1, 0}, 0, 1).size(); };
    EXPECT_EQ(read(), 0);
    const std::weak_ptr<RankedDatabaseProvider> databases = provider_.GetBunch(1).Databases;
    // These are exactly as many bunches as may stay open, so bunch 1 is pushed out. The weak
    // pointer then shows that items does not hold on to its databases, and the next read has to
    // open them again.
    for (uint64_t bunch = 2; bunch <= BunchProvider::kMaxOpenBunches + 1; ++bunch)
        provider_.GetBunch(bunch);
    EXPECT_TRUE(databases.expired());
    EXPECT_EQ(read(), 0);
}

TEST_F(Bunches, AreStoredOnceTheyAreReleased) {
    const auto before = provider_.GetBunch(7);
    EXPECT_TRUE(ThrownError([&] { before.Databases->GetDatabase(1); }));  // not there yet

    for (int backup = 1; backup <= 2; ++backup) {
        const auto bunch = provider_.GetWritableBunch(7);
        EXPECT_EQ(provider_.GetWritableBunch(7).BlobWriter, bunch.BlobWriter);
        // While a bunch is being written, readers share its databases instead of opening the
        // stored state.
        EXPECT_EQ(provider_.GetBunch(7).Databases, bunch.Databases);
        const Data::Database database = bunch.Databases->GetDatabase(1);
        database.ExecuteStatement("CREATE TABLE IF NOT EXISTS {0}.t (id INTEGER)");
        database.ExecuteStatement("INSERT INTO {0}.t VALUES (1)");
        bunch.BlobWriter->WriteBlock(u"rank_1_blob", *ToBuffer("blob", 4));

        // Others may still have a statement, or ask for databases later.
        const auto command = database.CreateCommand("SELECT * FROM {0}.t");
        // Nothing can be stored while a local copy is still in use.
        EXPECT_EQ(ThrownError([&] { engine_->UploadAll(); }).GetCode(), 0x15D001Fu);
        provider_.ReleaseAllWritableBunches();
        EXPECT_TRUE(ThrownError([&] { command->ExecuteQuery(); }));
        EXPECT_TRUE(ThrownError([&] { bunch.Databases->GetDatabase(2); }));
        bunch.Databases->Close();
        engine_->UploadAll();

        const auto reader = provider_.GetBunch(7);
        EXPECT_NE(reader.Databases, before.Databases);
        // The second round goes on from the stored copy, so the count is 1 after the first backup
        // and 2 after the second.
        EXPECT_EQ(CountRows(reader.Databases->GetDatabase(1)), backup);
        EXPECT_TRUE(ThrownError([&] {
            reader.Databases->GetDatabase(1).ExecuteStatement("INSERT INTO {0}.t VALUES (1)");
        }));
        EXPECT_EQ(reader.BlobReader->ReadBlock(u"rank_1_blob", {0, 4})->GetDataSize(), 4u);
    }
}

// As the thread that writes items does, while somebody else opens one more database.
TEST_F(Bunches, GiveDatabasesInsideATransaction) {
    const auto databases = provider_.GetWritableBunch(7).Databases;
    databases->GetDatabase(1);
    std::future<void> other;
    {
        const Data::TransactionScope transaction(databases->GetConnection());
        other = BlockedCall([&] { databases->GetDatabase(2); });
        databases->GetDatabase(1);
    }
    // The other call may have to wait for the transaction, so its result is asked for only after
    // the scope has ended.
    other.get();
}

}  // namespace
}  // namespace VizOdiziv
