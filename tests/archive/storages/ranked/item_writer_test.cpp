/*
 * Drives the root writer against databases and blob streams in memory, then checks the rows and
 * bytes left behind. Data goes down a tree: OpenRoot gives a root, sessions are created under it,
 * then items, then blobs. The levels are closed from the bottom up with the root last, and Select
 * then reads the rows of one rank's database. Reading blob bytes with ReadBlob takes a FlushBlobs
 * first.
 */
#include "archive/storages/ranked/item_writer.h"

#include <gtest/gtest.h>

#include <thread>

#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/places/stream_names.h"
#include "archive/storages/ranked/bunches.h"
#include "archive/storages/ranked/schema.h"
#include "support/memory_place.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

constexpr uint32_t kInvalid = 0x15D0015, kNotSupported = 0x15D0016;
const PropertyTree kProperties{{"Size", uint64_t{5}}};

// Members are built in the order they stand in, and later ones build on earlier ones: access_
// comes from bunches_, which needs place_ and main_. The constructor's body runs last, so it can
// already use access_.
class Bunch {
public:
    Bunch() {
        CreateBunchesTables(main_);
        CreateMainItemTables(main_);
        CreateMainArchiveTables(main_, 8);
        InsertBunch(main_, 1);
        CreateBunchRankTables(*access_.Databases, 8);
    }

    std::shared_ptr<ItemWriter> OpenRoot() {
        return CreateSqliteRankedRootWriter(access_, main_, 1, resolver_, 8);
    }

    // The rows as numbers: "1 2, 3 4". {0} is the database.
    std::string Select(uint32_t rank, const char* sql, int columns) {
        std::string text;
        const auto command = access_.Databases->GetDatabase(rank).CreateCommand(sql);
        for (auto row = command->ExecuteQuery(); row.IsValid(); row.MoveNext()) {
            text += text.empty() ? "" : ", ";
            for (int i = 0; i < columns; ++i)
                text += (i == 0 ? "" : " ") + std::to_string(row.GetInt64(i));
        }
        return text;
    }

    std::string ReadBlob(uint32_t rank, const BlockRange& range) {
        const auto bytes = access_.BlobReader->ReadBlock(GetRankBlobStreamName(rank), range);
        return std::string(reinterpret_cast<char*>(bytes->GetData()), bytes->GetDataSize());
    }
    void FlushBlobs() { access_.BlobWriter->Close(); }

private:
    const std::shared_ptr<ArchivePlace> place_ =
        OpenMemoryPlace(std::make_shared<MemoryStreams>(), MODE_APPEND_NEW);
    const Data::Database main_ = Data::OpenReadWriteDatabase(u":memory:");
    BunchProvider bunches_{place_, nullptr, main_, std::make_shared<FileMirroringEngine>(place_)};
    const WritableBunchAccess access_ = bunches_.GetWritableBunch(1);
    const std::shared_ptr<ItemByUidFinder> finder_ = std::make_shared<ItemByUidFinder>();
    const std::shared_ptr<LinkResolver> resolver_ = std::make_shared<LinkResolver>(finder_);
};

ItemUid MakeSessionUid(int64_t time) { return {kSessionItemName, kSessionItemType, time}; }

// Inside this function the plain name would find the function itself and hide the one with two
// parameters, hence the qualified call.
std::shared_ptr<Buffer> ToBuffer(const std::string& text) {
    return VizOdiziv::ToBuffer(text.data(), text.size());
}

TEST(SqliteRankedRootWriter, NotesTheTimesAndBlobRanksOfItsBackups) {
    Bunch bunch;
    bunch.OpenRoot()->Close();
    EXPECT_EQ(bunch.Select(0, "SELECT firstTime ISNULL FROM {0}.bunches", 1), "1");

    const auto root = bunch.OpenRoot();
    // The earliest time stands in the middle, so taking the first and the last session would give
    // 200 300 in place of -100 300.
    for (const int64_t time : {200, -100, 300}) {
        const auto session = root->CreateChild(5, MakeSessionUid(time));
        session->AddChild(
            {.Rank = 2, .Uid = {u"file"}, .Blob = BlobData{{1, time > 0 ? 3u : 1u}, ToBuffer("")}});
        session->Close();
    }
    root->Close();
    EXPECT_EQ(bunch.Select(0, "SELECT firstTime, lastTime FROM {0}.bunches", 2), "-100 300");
    EXPECT_EQ(bunch.Select(0, "SELECT rank FROM {0}.blobRanks", 1), "1, 3");
    // Sessions lie in database 0 whatever their rank; the 5 shows up only in the column.
    EXPECT_EQ(bunch.Select(0, "SELECT rank, backupTime FROM {0}.items", 2), "5 200, 5 -100, 5 300");
    EXPECT_EQ(bunch.Select(2, "SELECT count(*) FROM {0}.items", 1), "3");

    EXPECT_EQ(ThrownError([&] { root->CreateChild(5, MakeSessionUid(1)); }).GetCode(), kInvalid);
    EXPECT_EQ(ThrownError([&] { root->Close(); }).GetCode(), kInvalid);
    EXPECT_EQ(ThrownError([&] { root->AddChild({}); }).GetCode(), kNotSupported);
}

TEST(SqliteRankedRootWriter, TakesNothingForClosedItems) {
    Bunch bunch;
    const auto root = bunch.OpenRoot();
    const auto session = root->CreateChild(0, MakeSessionUid(100));
    const auto item = session->CreateChild(1, {u"item"});
    item->WriteProperties(1, kProperties);
    // Properties of a rank can be written once per item; even an empty second set is refused while
    // the item is open.
    EXPECT_EQ(ThrownError([&] { item->WriteProperties(1, {}); }).GetCode(), 0x165000Bu);
    EXPECT_EQ(ThrownError([&] { item->CreateReferencedChild(1, {u"a"}); }).GetCode(),
              kNotSupported);
    // Still open when its item is closed, which ends it too: its own Close then throws, and no row
    // is left in blobs.
    const auto blob = item->CreateBlob({});
    item->Close();
    // Neither the repeated Close nor RemoveChild on the closed item may throw, as nothing catches
    // it here. A second Close of the root does throw.
    item->Close();
    item->RemoveChild(u"a");
    const std::function<void()> calls[] = {
        [&] { blob->Close(); },
        [&] { item->WriteProperties(1, kProperties); },
        [&] {
            item->WriteBlob({{}, ToBuffer("a")});
        },
        [&] { item->AddChildReference({u"a"}); },
        [&] { item->AddChild({.Uid = {u"a"}}); },
    };
    for (const auto& call : calls) EXPECT_EQ(ThrownError(call).GetCode(), kInvalid);
    session->Close();
    root->Close();
    EXPECT_EQ(bunch.Select(1, "SELECT itemId FROM {0}.items", 1), "1");
    EXPECT_EQ(bunch.Select(1, "SELECT rank FROM {0}.attributes", 1), "1");
    EXPECT_EQ(bunch.Select(1, "SELECT count(*) FROM {0}.blobs", 1), "0");
}

TEST(SqliteRankedRootWriter, RecordsOnlyWholeBlobs) {
    Bunch bunch;
    const auto root = bunch.OpenRoot();
    const auto session = root->CreateChild(0, MakeSessionUid(100));
    // The braces hold tag and rank. Blobs of one rank share a stream, so the order of their writes
    // decides their positions.
    const auto first = session->CreateBlob({1, 2}), second = session->CreateBlob({2, 2}),
               other_rank = session->CreateBlob({3, 1}), cut = session->CreateBlob({4, 2}),
               empty = session->CreateBlob({5, 2}), abandoned = session->CreateBlob({6, 2});
    second->Write(ToBuffer("second"));
    other_rank->Write(ToBuffer("oth"));
    second->Close();
    // second has taken bytes 0 to 5 of rank 2, so first starts at 6. The write to other_rank
    // between its two parts goes to another stream and doesn't split it.
    first->Write(ToBuffer("fir"));
    other_rank->Write(ToBuffer("er"));
    first->Write(ToBuffer("st"));
    first->Close();
    other_rank->Close();

    cut->Write(ToBuffer("c"));
    abandoned->Write(ToBuffer("a"));
    // The byte of abandoned came in between, and a blob has to lie in one piece, so this write
    // fails and cut can't be used any more.
    EXPECT_EQ(ThrownError([&] { cut->Write(ToBuffer("ut")); }).GetCode(), 0x15E001Bu);
    for (const auto& blob : {cut, first}) {
        EXPECT_EQ(ThrownError([&] { blob->Write(ToBuffer("x")); }).GetCode(), kInvalid);
        EXPECT_EQ(ThrownError([&] { blob->Close(); }).GetCode(), kInvalid);
    }
    empty->Close();
    session->Close();
    root->Close();
    // Position 15 of the empty blob is 6 + 5 + 1 + 1 + 2: the refused "ut" has moved the end of
    // the stream as well. cut and abandoned were not closed with success and have no row.
    EXPECT_EQ(bunch.Select(0, "SELECT tag, rank, position, size FROM {0}.blobs", 4),
              "1 2 6 5, 2 2 0 6, 3 1 0 5, 5 2 15 0");
}

TEST(SqliteRankedRootWriter, LetsThreadsWriteDifferentItems) {
    constexpr int kThreads = 4, kItems = 200;
    Bunch bunch;
    const auto root = bunch.OpenRoot();
    const auto session = root->CreateChild(0, MakeSessionUid(100));
    std::vector<std::thread> threads;
    // The folder is created in the capture, thus by the main thread before the new one starts;
    // each thread then adds to its own folder alone.
    for (uint32_t i = 0; i < kThreads; ++i)
        threads.emplace_back([folder = session->CreateChild(1, {u"folder"}), i] {
            const std::string text(i + 1, 'a' + i);
            for (uint32_t j = 0; j < kItems; ++j)
                folder->AddChild({.Rank = 2,
                                  .Uid = {u"file", i},
                                  .Properties = {{1, kProperties}, {2, kProperties}},
                                  .Blob = BlobData{{1, 2}, ToBuffer(text)}});
            folder->Close();
        });
    for (auto& thread : threads) thread.join();
    session->Close();
    root->Close();
    bunch.FlushBlobs();
    EXPECT_EQ(bunch.Select(2, "SELECT count(*), count(DISTINCT parentId) FROM {0}.children", 2),
              "800 4");
    EXPECT_EQ(bunch.Select(1, "SELECT count(*) FROM {0}.attributes", 1), "800");
    // Thread i writes i + 1 bytes per file, which makes (1 + 2 + 3 + 4) * 200 = 2000. The range
    // may reach past the end; what is there is returned.
    EXPECT_EQ(bunch.ReadBlob(2, {0, 5000}).size(), 2000u);
}

}  // namespace
}  // namespace VizOdiziv
