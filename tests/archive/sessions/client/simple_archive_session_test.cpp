/*
 * Tests a client session that turns archive calls into calls to a bridge, here one that records
 * them. Each test sets parameters, opens a session, uses it and then compares the calls or the
 * posted batches with what is expected. Writers collect their operations in batches, and closing
 * the session commits, while merely destroying it rolls back. Writers have to be closed before
 * their session. The tests with several threads replay the batches in order and compare the result
 * with what the threads say they wrote.
 */
#include "archive/sessions/client/simple_archive_session.h"

#include <gmock/gmock.h>

#include <random>

#include "archive/places/archive_place.h"
#include "archive/places/messages.h"
#include "core/common/messages.h"
#include "core/file/messages.h"
#include "core/text/strict_utf8.h"
#include "io/pipeline_environment.h"
#include "support/blocked_call.h"
#include "support/recording_bridge.h"
#include "support/thrown_error.h"
#include "tasks/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using testing::ElementsAre;
using testing::IsEmpty;

std::shared_ptr<Buffer> Data(const std::string& text) { return ToBuffer(text.data(), text.size()); }
std::string Text(const std::shared_ptr<Buffer>& data) {
    return {reinterpret_cast<const char*>(data->GetData()), data->GetDataSize()};
}

// Open reads parameters and canceller when it is called, so a test that needs other values sets
// them first. A test that opens several sessions gets all their calls in one bridge.
struct SimpleArchiveSessionTest : testing::Test {
    std::unique_ptr<ArchiveSession> Open(uint32_t mode) {
        return CreateSimpleArchiveSession(bridge, u"site", mode, parameters, canceller);
    }

    const std::shared_ptr<RecordingBridge> bridge =
        std::make_shared<RecordingBridge>(std::make_shared<ItemTree>(TreeItem{}));
    ArchiveOpenParameters parameters;
    std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
};

TEST_F(SimpleArchiveSessionTest, PassesCallsOnAndCommits) {
    // This reaches the bridge as the second number of "ReadNextFrame 1 7" below.
    parameters.SessionOptions = {{"RestoreItemsFrameSize", uint64_t{7}}};
    const auto session = Open(MODE_READ);
    // The reader is dropped at once, which is why "CloseView 1" comes before the next call of the
    // session.
    session->SelectItems({{ItemQuery()}});
    EXPECT_EQ(session->GetDeletableVersions({1, 2}), BackupTimes({1, 2}));
    session->DeleteItems({3});
    EXPECT_TRUE(session->CheckItems({4}));
    EXPECT_TRUE(session->Check());
    EXPECT_TRUE(session->ReplicateItems({}));
    session->SetWriteSpeed(5);
    session->SetWriteSpeedPercent(6);
    EXPECT_EQ(session->GetStorageExtension(), nullptr);
    // A session opened for reading refuses a writer by itself: the expected calls hold no trace of
    // this attempt.
    EXPECT_EQ(ThrownError([&] { session->CreateItemWriter(u"store", nullptr); }).GetCode(),
              Messages::ArchiveReadOnly.code);
    EXPECT_EQ(session->GetOptions().SessionOptions, parameters.SessionOptions);
    // The 1 in "Close 1" stands for a commit; a session that is destroyed without this call gives
    // "Close 0" in the tests below.
    session->Close();
    EXPECT_THAT(bridge->TakeCalls(),
                ElementsAre("Open site 0", "OpenView", "ReadNextFrame 1 7", "CloseView 1",
                            "GetDeletableVersions 1,2", "DeleteItems 3", "CheckItems 4", "Check",
                            "ReplicateItems", "SetWriteSpeed 5", "SetWriteSpeedPercent 6",
                            "GetStorageExtension", "Close 1"));
    // After a successful Close the session answers with ObjectInvalid and does not bother the
    // bridge again. Cancel is the exception: it may come late from elsewhere, so it must not
    // throw, and it is still passed on.
    EXPECT_EQ(ThrownError([&] { session->Close(); }).GetCode(), Messages::ObjectInvalid.code);
    EXPECT_EQ(ThrownError([&] { session->GetOptions(); }).GetCode(), Messages::ObjectInvalid.code);
    EXPECT_EQ(ThrownError([&] { session->Check(); }).GetCode(), Messages::ObjectInvalid.code);
    session->Cancel();
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("Cancel"));
}

TEST_F(SimpleArchiveSessionTest, WritesItems) {
    const auto session = Open(MODE_APPEND);
    const auto root = session->CreateItemWriter(u"store", nullptr);
    EXPECT_EQ(root->GetPath()->GetPath(), u"");
    // A slash within a name is escaped, so that the name a/b cannot be taken for an item b below
    // a.
    const auto item = root->CreateChild(1, {u"a/b"});
    EXPECT_EQ(item->GetPath()->GetPath(), u"a\\/b");
    // Empty names and names with a zero character are refused. The length 3 is needed because a
    // String made from the bare literal would end at the zero.
    for (const String& name : {String(), String(u"a\0b", 3)}) {
        EXPECT_TRUE(ThrownError([&] { root->CreateChild(1, {name}); })) << name.size();
        EXPECT_TRUE(ThrownError([&] { root->AddChild({.Uid = {name}}); })) << name.size();
    }
    EXPECT_TRUE(ThrownError([&] { root->AddChildReference({String(u"a\0b", 3)}); }));
    // References need a session opened with MODE_APPEND_CHANGES, as in the next test; with
    // MODE_APPEND this one is refused.
    EXPECT_EQ(ThrownError([&] { root->CreateReferencedChild(1, {u"x"}); }).GetCode(),
              Messages::ExpressionTestFailed.code);
    const PropertyTree properties{{"Size", uint64_t{5}}};
    // Rank 255 is the last one that is kept. Rank 256 and empty properties are dropped without an
    // error, so these three calls leave a single update in the batch, and AddChild below filters
    // its sets the same way.
    item->WriteProperties(255, properties);
    item->WriteProperties(256, properties);
    item->WriteProperties(1, {});
    item->AddChild({.Uid = {u"x"}, .Properties = {{1, {}}, {255, properties}, {256, properties}}});
    // The writer is destroyed unclosed, which gives the first entry of closed_items, false.
    item->CreateChild(1, {u"dropped"});
    {
        const auto blob = item->CreateBlob({1});
        // Ten bytes go to offset 0 and five to offset 10, so the position is 15. PWrite to 100
        // leaves it there. After SetPosition(4) three bytes move it to 7.
        blob->Write(Data("0123456789"));
        blob->Write(Data("01234"));
        EXPECT_EQ(blob->GetPosition(), 15u);
        blob->PWrite(100, Data("01234567"));
        EXPECT_EQ(blob->GetPosition(), 15u);
        blob->SetPosition(4);
        blob->Write(Data("012"));
        EXPECT_EQ(blob->GetPosition(), 7u);
        // This also arrives as an append, at offset 2, the last of the offsets checked below.
        blob->Truncate(2);
        blob->Close();
        // Even calls that would change nothing, such as writing no bytes, have to fail once the
        // blob is closed.
        for (const std::function<void()>& call : std::initializer_list<std::function<void()>>{
                 [&] { blob->Write(Data("")); }, [&] { blob->PWrite(0, Data("")); },
                 [&] { blob->Truncate(0); }, [&] { blob->Close(); }})
            EXPECT_EQ(ThrownError(call).GetCode(), Messages::ObjectInvalid.code);
        // Dropped without Close, so its closing operation carries no commit: the false in
        // closed_blobs.
        item->CreateBlob({2});
    }
    item->Close();
    EXPECT_EQ(ThrownError([&] { item->Close(); }).GetCode(), Messages::ObjectInvalid.code);
    EXPECT_EQ(ThrownError([&] { item->RemoveChild(u"x"); }).GetCode(),
              Messages::ObjectInvalid.code);
    root->Close();
    session->Close();
    // No writer call but the opening of the storage item reaches the bridge directly; the rest
    // travels in one batch that is posted before the session is committed.
    EXPECT_THAT(bridge->TakeCalls(),
                ElementsAre("Open site 1", "OpenStorageItem store 1", "PostBatch", "Close 1"));

    const auto batch = bridge->TakeBatches().at(0);
    ASSERT_EQ(batch->UpdateItems.size(), 1u);
    EXPECT_EQ(batch->UpdateItems[0].Properties, PropertySets({{255, properties}}));
    EXPECT_EQ(batch->AddItems.at(0).Properties, PropertySets({{255, properties}}));
    std::vector<uint64_t> offsets;
    for (const auto& written : batch->AppendBlobs) offsets.push_back(written.Offset);
    EXPECT_THAT(offsets, ElementsAre(0, 10, 100, 4, 2));
    std::vector<bool> closed_items, closed_blobs;
    for (const auto& closed : batch->CloseItems) closed_items.push_back(closed.Commit);
    for (const auto& closed : batch->CloseBlobs) closed_blobs.push_back(closed.Commit);
    // The order is that of closing: the dropped child, then the item, then the root.
    EXPECT_THAT(closed_items, ElementsAre(false, true, true));
    EXPECT_THAT(closed_blobs, ElementsAre(true, false));
}

TEST_F(SimpleArchiveSessionTest, RollsBackWhatIsNotClosed) {
    auto session = Open(MODE_APPEND_CHANGES);
    const auto root = session->CreateItemWriter(u"store", nullptr);
    const auto item = root->CreateReferencedChild(1, {u"item"});
    // Root and item are still open, so Close refuses and sends nothing. The session stays usable
    // for the rollback that follows.
    EXPECT_EQ(ThrownError([&] { session->Close(); }).GetCode(),
              Messages::ExpressionTestFailed.code);
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("Open site 4", "OpenStorageItem store 1"));
    // Destroying the session does not post what was collected; it only closes the bridge without a
    // commit.
    session.reset();
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("Close 0"));
    // Writers may outlive their session, but they must report that it is gone rather than touch
    // it.
    EXPECT_TRUE(ThrownError([&] { item->Close(); }));

    session = Open(MODE_APPEND);
    // A cancelled session cannot be committed any more: Close throws, and "Close 0" comes only
    // when the session is destroyed.
    session->Cancel();
    EXPECT_EQ(ThrownError([&] { session->Close(); }).GetCode(), Messages::Canceled.code);
    session.reset();
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("Open site 1", "Cancel", "Close 0"));

    // An error of the bridge while it opens has to come out of Open with its code unchanged.
    bridge->OnCall = [](const std::string& call) {
        if (call.starts_with("Open")) throw Error(Common::ErrorCode(5), "locked");
    };
    EXPECT_EQ(ThrownError([&] { Open(MODE_APPEND); }).GetCode(), 5u);
}

TEST_F(SimpleArchiveSessionTest, ClosesABridgeThatIsBusy) {
    // With a limit of one byte the batch goes out without waiting for the session to be closed.
    parameters.SessionOptions = {{"BackupBatchSizeLimit", uint64_t{1}}};
    std::promise<void> posting, closing;
    bool is_closed = false;
    // PostBatch holds its thread until "Close 0" arrives or ten seconds pass. If the session
    // waited for the post before it closed the bridge, the wait would time out and is_closed would
    // stay false.
    bridge->OnCall = [&](const std::string& call) {
        if (call == "Close 0") closing.set_value();
        if (call != "PostBatch") return;
        posting.set_value();
        is_closed =
            closing.get_future().wait_for(std::chrono::seconds(10)) == std::future_status::ready;
    };
    auto session = Open(MODE_APPEND);
    session->CreateItemWriter(u"store", nullptr)->Close();
    // Makes sure that the bridge is within PostBatch when the session is destroyed.
    posting.get_future().wait();
    session.reset();
    // Can be read without a lock only because the destructor waits until the posting thread is
    // done.
    EXPECT_TRUE(is_closed);
}

TEST_F(SimpleArchiveSessionTest, IsCancelledWithItsParentAtAnyTime) {
    // While it opens
    bridge->OnCall = [this](const std::string& call) {
        // The canceller fires within the bridge's own opening call, before Open has returned a
        // session. The cancel still has to reach the bridge.
        if (call.starts_with("Open site")) canceller->Cancel();
    };
    EXPECT_EQ(ThrownError([&] { Open(MODE_APPEND)->Check(); }).GetCode(), Messages::Canceled.code);
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("Open site 1", "Cancel", "Close 0"));
    // This canceller is cancelled already, so "Cancel" now comes before "Open site 0". The handler
    // cancels it once more, which adds no second call.
    EXPECT_EQ(ThrownError([&] { Open(MODE_READ)->Check(); }).GetCode(), Messages::Canceled.code);
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("Cancel", "Open site 0", "Close 0"));

    // While Close waits for the bridge, which is released by the cancel
    canceller = CreateStandardCanceller();
    // PostBatch can end only after the bridge gets "Cancel". A session that let its cancel wait
    // for the running post would hang here.
    std::promise<void> cancelled;
    bridge->OnCall = [&](const std::string& call) {
        if (call == "PostBatch") cancelled.get_future().wait();
        if (call == "Cancel") cancelled.set_value();
    };
    auto session = Open(MODE_APPEND);
    session->CreateItemWriter(u"store", nullptr)->Close();
    auto closing = BlockedCall([&] { return ThrownError([&] { session->Close(); }); });
    EXPECT_TRUE(IsBlocked(closing));
    canceller->Cancel();
    EXPECT_EQ(closing.get().GetCode(), Messages::Canceled.code);

    // After its end
    session.reset();
    // Throws away the calls of the session above, so that only those of the next one are compared.
    bridge->TakeCalls();
    canceller = CreateStandardCanceller();
    // The session is gone at the end of this line. The cancel after it must not reach the bridge,
    // whose handler could not set its promise a second time.
    Open(MODE_READ);
    canceller->Cancel();
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("Open site 0", "Close 0"));
}

TEST_F(SimpleArchiveSessionTest, HasWorkersForThoseWhoPrepareData) {
    // Wraps a function as a task for the session's workers.
    struct Work final : Concurrency::Task {
        explicit Work(std::function<void()> work) : DoWork(std::move(work)) {}
        void DoExecute() override { DoWork(); }
        const std::function<void()> DoWork;
    };
    parameters.SessionOptions = {{"PipelineBlockSize", uint64_t{4096}}};
    for (const bool fails : {false, true}) {
        const auto session = Open(MODE_APPEND);
        const auto root = session->CreateItemWriter(u"store", nullptr);
        auto& pipeline = session->GetPipeline();
        EXPECT_EQ(pipeline.BlockSize, 4096u);
        // Captures by reference, so root and fails have to live until the task is done; Close
        // below waits for it.
        const auto work = [&] {
            if (fails) throw Error(Common::ErrorCode(5), "unreadable");
            root->AddChild({.Uid = {u"item"}});
            root->Close();
        };
        pipeline.Workflow->PushTask(std::make_shared<Work>(work), 1);
        while (fails && pipeline.Workflow->IsRunning()) std::this_thread::yield();
        // In the failing round the task's error has been stored by now, yet a writer can still be
        // made and closed. The error shows only when the session is closed.
        session->CreateItemWriter(u"other", nullptr)->Close();
        // In the other round the worker may not have closed root yet. Close has to wait for the
        // pipeline first, or it would find an open writer and throw.
        const Error error = ThrownError([&] { session->Close(); });
        // The error of a task comes as the reason of the one that Close throws. A failed task also
        // keeps the batch from being posted.
        EXPECT_EQ(error.GetReason().GetCode(), fails ? 5u : 0u);
        EXPECT_EQ(bridge->TakeBatches().size(), fails ? 0u : 1u);
    }
}

// ---- Several threads

// Does what a storage does with batches, and refuses what one could not carry out.
struct Replay {
    struct Item {
        std::string Path;
        uint64_t Parent = 0;
    };
    // Items that are open now, by handle. It begins with the root as handle 1, whose path is empty
    // and whose parent 0 is no item.
    std::map<uint64_t, Item> Items{{1, {}}};
    // Zero means that none is open; a storage takes one blob at a time.
    uint64_t Blob = 0, BlobItem = 0;              // that is open
    std::map<std::string, std::string> Contents;  // of all items by their paths

    Item& Find(uint64_t handle) {
        EXPECT_TRUE(Items.contains(handle)) << handle;
        return Items[handle];
    }
    // A path may be added once in a session, so an operation that is sent twice shows up here.
    std::string Add(uint64_t parent, const ItemUid& uid, const PropertySets& properties) {
        const std::string path = Find(parent).Path + "/" + Common::Utf8FromUtf16(uid.FullPath);
        EXPECT_FALSE(Contents.contains(path)) << path;
        // Makes an entry even for an item without data, or its loss would go unnoticed.
        Contents[path];
        AddProperties(path, properties);
        return path;
    }
    // Text from properties and from blobs is joined in the order it arrives, so a wrong order of
    // operations within an item changes its content.
    void AddProperties(const std::string& path, const PropertySets& properties) {
        for (const auto& [rank, tree] : properties)
            Contents[path] += GetTreeProperty<std::string>(tree, "Text");
    }

    void operator()(const CreateItemOperation& o) {
        const std::string path = Add(o.ParentHandle, o.Uid, {});
        Items[o.Handle] = {path, o.ParentHandle};
    }
    void operator()(const UpdateItemOperation& o) {
        AddProperties(Find(o.Handle).Path, o.Properties);
    }
    void operator()(const CloseItemOperation& o) {
        // An item may be closed only after its blob and its children, whatever the order in which
        // the writers were closed.
        EXPECT_FALSE(Blob != 0 && BlobItem == o.Handle);
        for (const auto& [handle, item] : Items) EXPECT_NE(item.Parent, o.Handle);
        // Takes away the item alone and not what is below it, which is enough as the threads
        // abandon only items without children.
        if (!o.Commit) Contents.erase(Find(o.Handle).Path);
        EXPECT_EQ(Items.erase(o.Handle), 1u);
    }
    void operator()(const CreateBlobOperation& o) {
        EXPECT_EQ(std::exchange(Blob, o.Handle), 0u);
        // Remembers the item and at the same time checks that it is open.
        Find(BlobItem = o.ItemHandle);
    }
    // Pays no regard to the offset, because the threads only write forward and the order has to
    // do.
    void operator()(const AppendBlobOperation& o) {
        EXPECT_EQ(Blob, o.Handle);
        Contents[Find(BlobItem).Path] += Text(o.Data);
    }
    // An abandoned blob keeps what it got, so Commit is not looked at.
    void operator()(const CloseBlobOperation& o) { EXPECT_EQ(std::exchange(Blob, 0), o.Handle); }
    void operator()(const AddItemOperation& o) {
        const std::string path = Add(o.ParentHandle, o.Uid, o.Properties);
        // Without data an item may be added while a blob of another one is open; with data it may
        // not.
        if (!o.Blob) return;
        EXPECT_EQ(Blob, 0u);
        Contents[path] += Text(o.Blob->Data);
    }
    void operator()(const AddBlobOperation& o) {
        EXPECT_EQ(Blob, 0u);
        Contents[Find(o.ItemHandle).Path] += Text(o.Data);
    }
};

// Several threads that write files of all kinds below one item, with limits that often hold them
// back, to a bridge that takes its time.
class WritingThreads : public SimpleArchiveSessionTest {
protected:
    // Queue and batches are small and each post is slow, so the threads often have to wait for
    // room.
    WritingThreads() {
        parameters.SessionOptions = {{"BackupBatchQueueLimit", uint64_t{2}},
                                     {"BackupBatchSizeLimit", uint64_t{3000}}};
        bridge->OnCall = [](const std::string& call) {
            if (call == "PostBatch") std::this_thread::sleep_for(std::chrono::microseconds(50));
        };
    }

    // Gives what it wrote.
    static std::map<std::string, std::string> Write(ItemWriter& folder, const std::string& path,
                                                    unsigned seed, int count) {
        std::map<std::string, std::string> contents;
        std::mt19937 random(seed);
        // One text in ten may have up to 8999 characters, three times the batch limit; the others
        // stay below 300. A text repeats a single letter, which makes mixed up data easy to see.
        const auto make_text = [&] {
            return std::string(random() % 10 == 0 ? random() % 9000 : random() % 300,
                               char('a' + random() % 26));
        };
        const auto properties = [](const std::string& text) {
            return PropertyTree{{"Text", text}};
        };
        for (int i = 0; i < count; ++i) {
            // The seed in the name keeps threads apart, as each has its own.
            const std::string name = std::to_string(seed) + "." + std::to_string(i);
            std::string content = make_text();
            const ItemUid uid{Common::ConvertFromUtf8(name)};
            switch (random() % 6) {
                case 0:
                    folder.AddChild({.Uid = uid, .Properties = {{1, properties(content)}}});
                    break;
                case 1:
                case 2:
                    folder.AddChild({.Uid = uid, .Blob = BlobData{{1}, Data(content)}});
                    break;
                case 3: {
                    const auto item = folder.CreateChild(1, uid);
                    item->WriteProperties(1, properties(content));
                    const auto blob = item->CreateBlob({1});
                    // Half of the items are closed while their blob is still being written. The
                    // closing then has to reach the storage after that of the blob.
                    if (random() % 2) item->Close();
                    for (size_t parts = random() % 5; parts > 0; --parts) {
                        const std::string text = make_text();
                        blob->Write(Data(text));
                        content += text;
                    }
                    if (random() % 5) blob->Close();  // else it is abandoned later than the item
                    // An item closed above throws ObjectInvalid here, which is expected. Other
                    // errors must get out, for they end the thread.
                    if (const Error closed = ThrownError([&] { item->Close(); });
                        closed && closed.GetCode() != Messages::ObjectInvalid.code)
                        throw closed;
                    break;
                }
                case 4: {
                    const auto item = folder.CreateChild(1, uid);
                    // The children go one level deeper with a seed of their own. One item in six
                    // does this with three children, half an item per level on average, so the
                    // recursion dies out.
                    contents.merge(Write(*item, path + "/" + name, random(), 3));
                    item->WriteBlob({{1}, Data(content)});
                    item->Close();
                    break;
                }
                case 5:
                    folder.CreateChild(1, uid)->WriteBlob({{1}, Data(content)});
                    // Skips the entry in contents: an item that is never closed must not appear in
                    // the storage.
                    continue;  // it is abandoned
            }
            contents[path + "/" + name] = content;
        }
        return contents;
    }

    std::vector<std::future<std::map<std::string, std::string>>> StartThreads(
        const std::shared_ptr<ItemWriter>& folder, int count) {
        std::vector<std::future<std::map<std::string, std::string>>> threads;
        // The seed is drawn on the calling thread, so random_ is not shared. Each thread holds its
        // own pointer to folder.
        for (int i = 0; i < 4; ++i)
            threads.push_back(std::async(std::launch::async, [=, seed = unsigned(random_())] {
                return Write(*folder, "", seed, count);
            }));
        return threads;
    }

    std::mt19937 random_;
};

TEST_F(WritingThreads, LoseNothingAndKeepTheOrder) {
    for (int round = 0; round < 10; ++round) {
        const auto session = Open(MODE_APPEND);
        const std::shared_ptr<ItemWriter> root = session->CreateItemWriter(u"store", nullptr);
        std::map<std::string, std::string> expected;
        // Rethrows what a thread threw, and makes sure that all have ended before root is closed.
        for (auto& thread : StartThreads(root, 100)) expected.merge(thread.get());
        root->Close();
        session->Close();
        Replay replay;
        ForEachOperation(bridge->TakeBatches(), [&](const auto& operation) { replay(operation); });
        // Each handle that was opened, the root included, must have been closed by the end.
        EXPECT_THAT(replay.Items, IsEmpty());
        EXPECT_EQ(replay.Contents, expected);
    }
}

// ... whatever ends the session: a cancel, a bridge that fails, or its owner.
TEST_F(WritingThreads, EndWhenTheSessionDoes) {
    for (int round = 0; round < 100; ++round) {
        canceller = CreateStandardCanceller();
        // Fails after 0 to 99 batches in every third round. It is declared before the session so
        // that it outlives the calls of the handler that refers to it.
        std::atomic<int> batches_left = round % 3 == 0 ? random_() % 100 : 1'000'000;
        bridge->OnCall = [&](const std::string& call) {
            if (call == "PostBatch" && batches_left-- <= 0)
                throw Error(Common::ErrorCode(5), "lost");
        };
        auto session = Open(MODE_APPEND);
        std::shared_ptr<ItemWriter> root = session->CreateItemWriter(u"store", nullptr);
        // Far more items than can be written in a round, so the threads end through an error and
        // not by themselves.
        auto threads = StartThreads(root, 1'000'000);
        std::this_thread::sleep_for(std::chrono::microseconds(random_() % 3000));
        if (round % 3 == 1) canceller->Cancel();
        // The threads go on using root while its session is destroyed, and have to be woken if
        // they wait for room.
        if (round % 3 == 2) session.reset();
        for (auto& thread : threads) EXPECT_TRUE(ThrownError([&] { thread.get(); }));
        // A session that is still there must not commit after a cancel or a lost batch.
        EXPECT_TRUE(!session || ThrownError([&] { session->Close(); }));
        root.reset();
        bridge->TakeBatches();
    }
    // Neither a session nor a writer nor a worker may still hold the bridge.
    EXPECT_EQ(bridge.use_count(), 1);
}

}  // namespace
}  // namespace VizOdiziv
