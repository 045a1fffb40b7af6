/*
 * Tests a reader that fetches selected items from a bridge frame by frame, the readers of data it
 * hands out, and the functions that find a single item through a session. The bridge serves a
 * small fixed tree and records its calls, which show when something is fetched and what is
 * answered from memory. An item reader opens a view, reads its first frame at once and closes the
 * view when it is destroyed. Data readers can go on after that.
 */
#include "archive/sessions/client/simple_items_reader.h"

#include <gmock/gmock.h>

#include "archive/sessions/client/select_item.h"
#include "core/text/utf16.h"
#include "support/recording_bridge.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using testing::ElementsAre;

// Thrown by the calls below that need a current item once the reader is past its end.
constexpr uint32_t kInvalidEnumerator = 0x15D000A;

std::string Text(const std::unique_ptr<Buffer>& buffer) {
    return {reinterpret_cast<const char*>(buffer->GetData()), buffer->GetDataSize()};
}

// Three items in a fixed order; only the first has properties, a blob and a rank. Each test has
// its own bridge, so handles begin at 1 again.
struct SimpleItemsReaderTest : testing::Test {
    const std::shared_ptr<RecordingBridge> bridge =
        std::make_shared<RecordingBridge>(std::make_shared<ItemTree>(TreeItem{
            .Children = {{.Uid = {u"a"},
                          .Properties = {{0, {{"Size", uint64_t{1}}, {"ItemType", uint64_t{4}}}}},
                          .Blobs = {{{.Tag = 1}, ToBuffer("012345", 6)}},
                          .Rank = 3},
                         {.Uid = {u"b"}},
                         {.Uid = {u"c"}}}}));
    const ItemSelection all{{ItemQuery()}};
};

TEST_F(SimpleItemsReaderTest, FetchesAFrameWhenTheLastOneIsUsedUp) {
    auto items = CreateSimpleItemsReader(bridge, all, 2);
    // The first frame is read on creation, so that IsValid can answer without a call.
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("OpenView", "ReadNextFrame 1 2"));
    std::string names;
    // With frames of two, a and b come from the first and c from the second. Moving on from c
    // reads a third, and finding it empty ends the loop.
    for (; items->IsValid(); items->MoveNext())
        names += Common::Utf8FromUtf16(items->GetUid().FullPath) + std::to_string(items->GetRank());
    EXPECT_EQ(names, "a3b0c0");
    EXPECT_EQ(ThrownError([&] { items->GetUid(); }).GetCode(), kInvalidEnumerator);
    EXPECT_EQ(ThrownError([&] { items->GetDataReader(); }).GetCode(), kInvalidEnumerator);
    EXPECT_EQ(ThrownError([&] { items->MoveNext(); }).GetCode(), kInvalidEnumerator);
    items->Cancel();
    items.reset();
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("ReadNextFrame 1 2", "ReadNextFrame 1 2",
                                                 "CancelView 1", "CloseView 1"));
    // A frame without items would never get anywhere, so the size 0 is refused before a view is
    // opened.
    EXPECT_EQ(ThrownError([&] { CreateSimpleItemsReader(bridge, all, 0); }).GetCode(), 0x15E0009u);
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre());
}

TEST_F(SimpleItemsReaderTest, EndsWithTheErrorOfAFrame) {
    const auto items = CreateSimpleItemsReader(bridge, all, 1);
    bridge->OnCall = [](const std::string& call) {
        if (call != "CloseView 2") throw Common::Error(Common::ErrorCode(5), "lost");
    };
    // A failed frame ends the reader: it does not stay on the item before, which could be taken
    // for a new one.
    EXPECT_EQ(ThrownError([&] { items->MoveNext(); }).GetCode(), 5u);
    EXPECT_FALSE(items->IsValid());

    // Lets a view be opened but fails all that follows, closing included. The first reader is also
    // destroyed under this handler, so its destructor must keep such an error to itself.
    bridge->OnCall = [](const std::string& call) {
        if (call != "OpenView") throw Common::Error(Common::ErrorCode(6), "lost");
    };
    bridge->TakeCalls();
    EXPECT_EQ(ThrownError([&] { CreateSimpleItemsReader(bridge, all, 1); }).GetCode(), 6u);
    // No reader comes into being here, yet the view it had opened is closed.
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("OpenView", "ReadNextFrame 2 1", "CloseView 2"));
}

TEST_F(SimpleItemsReaderTest, GivesDataThatOutlivesIt) {
    auto items = CreateSimpleItemsReader(bridge, all, 10);
    auto data = items->GetDataReader();
    items->MoveNext();
    // The reader for the second item, which has no blob.
    const auto empty = items->GetDataReader();
    items.reset();
    bridge->TakeCalls();

    EXPECT_THAT(data->GetPropertyRanks(), ElementsAre(0, 0x10000));
    EXPECT_TRUE(data->HasProperties(0));
    EXPECT_FALSE(data->HasProperties(7));
    EXPECT_EQ(GetTreeProperty<uint64_t>(ReadItemProperties(*data, 0), "Size"), 1u);
    EXPECT_EQ(ThrownError([&] { ReadItemProperties(*data, 7); }).GetCode(), 0x15E001Cu);
    EXPECT_THAT(data->GetBlobs(), ElementsAre(BlockInfo{.Tag = 1}));
    EXPECT_EQ(ThrownError([&] { empty->ReadBlob(1); }).GetCode(), 0x15E001Du);
    // Ranks, properties and the list of blobs came with the frame. Even the request for a missing
    // blob is refused without a call.
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre());

    auto blob = data->ReadBlob(1);
    // Has a handle and a position of its own: it begins at 0 although the other one has moved.
    const auto other = data->ReadBlob(1);
    EXPECT_EQ(Text(blob->Read(2)), "01");
    // Nine bytes are asked for at offset 4, but the blob has six, so two come back. PRead leaves
    // the position alone, and the next Read goes on at 2.
    EXPECT_EQ(Text(blob->PRead(4, 9)), "45");
    EXPECT_EQ(Text(blob->Read(2)), "23");
    EXPECT_EQ(Text(other->Read(1)), "0");
    // At the end a read gives an empty buffer and no error, and the position stays.
    blob->SetPosition(6);
    EXPECT_EQ(Text(blob->Read(2)), "");
    EXPECT_EQ(blob->GetPosition(), 6u);
    // Only handle 2 is closed in the calls below, as other still holds handle 3.
    blob.reset();
    EXPECT_THAT(
        bridge->TakeCalls(),
        ElementsAre("OpenBlob 1 0 1", "OpenBlob 1 0 1", "ReadBlock 2 0 2 1", "ReadBlock 2 4 9 0",
                    "ReadBlock 2 2 2 1", "ReadBlock 3 0 1 1", "ReadBlock 2 6 2 1", "CloseBlob 2"));
}

// Only selects.
struct Session final : ArchiveSession {
    explicit Session(std::shared_ptr<ReadSession> bridge) : bridge_(std::move(bridge)) {}

    std::unique_ptr<ItemsReader> SelectItems(const ItemSelection& selection) override {
        // Frames of one item make a search ask the bridge for each item it looks at.
        return CreateSimpleItemsReader(bridge_, selection, 1);
    }

    std::unique_ptr<ItemWriter> CreateItemWriter(const Common::String&,
                                                 const StorageItemOptions&) override {
        return nullptr;
    }
    BackupTimes GetDeletableVersions(const BackupTimes&) override { return {}; }
    void DeleteItems(const BackupTimes&) override {}
    bool CheckItems(const BackupTimes&) override { return false; }
    bool Check() override { return false; }
    bool ReplicateItems(const std::vector<ItemUid>&) override { return false; }
    void SetWriteSpeed(uint32_t) override {}
    void SetWriteSpeedPercent(uint32_t) override {}
    void Cancel() override {}
    void Close() override {}
    // Has to return a reference and there is nothing to refer to, so a search that came to need
    // the options would stop the test here.
    const ArchiveOpenParameters& GetOptions() override { std::abort(); }
    Concurrency::DataProcessing::Environment& GetPipeline() override { std::abort(); }
    std::shared_ptr<void> GetStorageExtension() override { return nullptr; }

    const std::shared_ptr<ReadSession> bridge_;
};

TEST_F(SimpleItemsReaderTest, FindsAnItemByPathAndType) {
    Session session(bridge);
    // Type 4 is the ItemType in the properties of a. The reader that found the item is gone when
    // its data is read below.
    const ArchiveItem item = GetArchiveItem(session, u"a", 4, 0);
    EXPECT_EQ(item.Uid.FullPath, u"a");
    EXPECT_EQ(item.Rank, 3u);
    EXPECT_EQ(Text(item.DataReader->ReadBlob(1)->Read(9)), "012345");
    EXPECT_THAT(GetArchiveItem(session, u"a", 4, 0, 0).DataReader->GetPropertyRanks(),
                ElementsAre(0, 0x10000));

    // Find gives nothing where Get throws.
    EXPECT_FALSE(FindArchiveItem(session, u"x", 4, 0));
    // Asks for what is below a, which has no children, so a itself must not turn up.
    EXPECT_FALSE(SelectArchiveItems(session, u"a", 4, 0, TraversalKind::Children)->IsValid());
    // The path fits but the type does not, and the message has to name all that was searched for.
    const auto error = ThrownError([&] { GetArchiveItem(session, u"a", 5, 0); });
    EXPECT_EQ(error.GetCode(), 0x15E0023u);
    EXPECT_EQ(error.GetMessage(), u"Cannot find item 'a' of type '5' in backup '0'.");
}

}  // namespace
}  // namespace VizOdiziv
