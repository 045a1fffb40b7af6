/*
 * Checks the client's write session, which collects calls on items and blobs into batches and
 * posts these to a bridge. A test opens a storage item for the root handle, creates and fills
 * items and blobs below it, closes them and ends with Close(true), which fails while something is
 * still open. The recording bridge keeps the batches, and a visitor turns their operations into
 * lines of text to compare. Further tests hold the bridge back, let it fail or cancel the session,
 * to see which calls wait and how they end.
 */
#include "archive/sessions/client/collect_batches.h"

#include <gmock/gmock.h>

#include <condition_variable>

#include "core/common/exception.h"
#include "core/common/messages.h"
#include "core/file/messages.h"
#include "support/blocked_call.h"
#include "support/recording_bridge.h"
#include "support/thrown_error.h"
#include "tasks/messages.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using testing::ElementsAre;
using testing::IsEmpty;

std::shared_ptr<Buffer> Data(const std::string& text) { return ToBuffer(text.data(), text.size()); }
std::string Text(const std::shared_ptr<Buffer>& data) {
    return {reinterpret_cast<const char*>(data->GetData()), data->GetDataSize()};
}

// Visitor for ForEachOperation with an overload for each kind of operation. It appends to a vector
// that belongs to the caller and has to outlive it.
struct Describe {
    std::vector<std::string>& lines;

    template <class... Values>
    void Add(const char* kind, const Values&... values) const {
        // Values follow the kind, each after a space, so Add("close", 3) gives "close 3".
        std::string line = kind;
        ((line += ' ' + Common::ToString(values)), ...);
        lines.push_back(line);
    }
    void operator()(const CreateItemOperation& o) const {
        Add(o.Referenced ? "create referenced" : "create", o.Handle, o.ParentHandle, o.Rank,
            o.Uid.FullPath);
    }
    void operator()(const UpdateItemOperation& o) const {
        // One update can carry several changes and then gives several lines. Of a rank's
        // properties just the first name is shown, so the properties must not be empty.
        for (const auto& [rank, properties] : o.Properties)
            Add("properties", o.Handle, rank, properties.begin()->first);
        for (const ItemUid& uid : o.References) Add("reference", o.Handle, uid.FullPath);
        for (const Common::String& name : o.RemovedChildren) Add("remove", o.Handle, name);
    }
    void operator()(const CloseItemOperation& o) const {
        Add(o.Commit ? "close" : "abandon", o.Handle);
    }
    void operator()(const CreateBlobOperation& o) const {
        Add("create blob", o.Handle, o.ItemHandle, uint32_t(o.Tag.Tag), o.Tag.Rank);
    }
    void operator()(const AppendBlobOperation& o) const {
        // Indexed by the operation's mode. In the tests WriteToBlob gives "write" if its last
        // argument is true and "pwrite" if it is false. A truncation has no text, hence the space
        // at the end of its line.
        const char* const modes[] = {"write", "pwrite", "truncate"};
        Add(modes[o.Mode], o.Handle, o.Offset, Text(o.Data));
    }
    void operator()(const CloseBlobOperation& o) const {
        Add(o.Commit ? "close blob" : "abandon blob", o.Handle);
    }
    void operator()(const AddItemOperation& o) const {
        // The dash tells an item without a blob from one whose blob is empty.
        Add("add", o.Handle, o.ParentHandle, o.Rank, o.Uid.FullPath,
            o.Blob ? Text(o.Blob->Data) : "-");
    }
    void operator()(const AddBlobOperation& o) const {
        Add("add blob", o.Handle, o.ItemHandle, Text(o.Data));
    }
};

struct ClientWriteSessionTest : testing::Test {
    // The first limit is for batches that may wait for the bridge, the second for the bytes in a
    // batch.
    std::shared_ptr<ClientWriteSession> Create(uint32_t queue_limit = 16,
                                               uint64_t size_limit = 8 << 20) {
        return CreateBatchingClientWriteSession(bridge, queue_limit, size_limit);
    }
    std::vector<std::string> TakeOperations() {
        std::vector<std::string> lines;
        // Takes the batches out of the bridge, so the next call shows just the newer ones.
        ForEachOperation(bridge->TakeBatches(), Describe{lines});
        return lines;
    }

    // Lets the bridge take no batch until the function that it gives is called.
    std::function<void()> HoldBatches() {
        const auto gate = std::make_shared<std::promise<void>>();
        // A shared future can be waited for again and again, so later batches pass at once when
        // the gate is open. Other calls to the bridge aren't held.
        bridge->OnCall = [opened = gate->get_future().share()](const std::string& call) {
            if (call == "PostBatch") opened.wait();
        };
        // To be called once: a promise throws if its value is set a second time.
        return [gate] { gate->set_value(); };
    }

    const std::shared_ptr<RecordingBridge> bridge = std::make_shared<RecordingBridge>();
};

TEST_F(ClientWriteSessionTest, PassesEverythingOnInAnOrderThatStoragesCanFollow) {
    const auto session = Create();
    const uint64_t root = session->OpenStorageItem(u"store", nullptr);
    EXPECT_THAT(bridge->TakeCalls(), ElementsAre("OpenStorageItem store 1"));
    // Handles count up over items and blobs alike: root 1, folder 2, file 3, first 4, second 5,
    // the two added items 6 and 7, the added blob 8. The expected lines give the handle and then
    // the parent's.
    const uint64_t folder = session->CreateItem(root, 3, {u"folder"}, false);
    // An item may be closed while its children are open. The close is kept until they are done, so
    // "close 1" comes last.
    session->CloseItem(root, true);
    const uint64_t file = session->CreateItem(folder, 4, {u"file"}, true);
    const uint64_t first = session->CreateBlob(file, {1, 7});
    const uint64_t second = session->CreateBlob(file, {2, 8});
    session->CloseItem(file, true);
    // Blobs go out one after the other. The first one is still open, so this data waits although
    // it was written earlier, and so do "close 3" and the additions that have data.
    session->WriteToBlob(second, 0, Data("second"), true);
    session->WriteToBlob(first, 0, Data("first"), true);
    session->AddItem(folder, {.Rank = 5, .Uid = {u"data"}, .Blob = BlobData{{1}, Data("third")}});
    // Without data there is no blob to wait for, so this item overtakes the one added before it.
    session->AddItem(folder, {.Rank = 5, .Uid = {u"no data"}});
    session->AddBlob(folder, {{1}, Data("fourth")});
    session->CloseBlob(second, false);
    session->WriteProperties(folder, 9, {{"Size", uint64_t{5}}});
    session->CreateReference(folder, {u"a/b"});
    session->RemoveChild(folder, u"old");
    session->WriteToBlob(first, 9, Data("x"), false);
    session->TruncateBlob(first, 3);
    session->CloseItem(folder, false);
    session->CloseBlob(first, true);
    // The batch is far from full, so nothing has been posted yet; Close does that.
    EXPECT_THAT(bridge->TakeCalls(), IsEmpty());
    session->Close(true);
    EXPECT_THAT(TakeOperations(),
                ElementsAre("create 2 1 3 folder", "create referenced 3 2 4 file",
                            "create blob 4 3 1 7", "write 4 0 first", "add 7 2 5 no data -",
                            "properties 2 9 Size", "reference 2 a/b", "remove 2 old",
                            "pwrite 4 9 x", "truncate 4 3 ", "close blob 4",  //
                            "create blob 5 3 2 8", "write 5 0 second", "abandon blob 5", "close 3",
                            "add 6 2 5 data third", "add blob 8 2 fourth", "abandon 2", "close 1"));
    EXPECT_EQ(ThrownError([&] { session->OpenStorageItem(u"store", nullptr); }).GetCode(),
              Messages::ObjectInvalid.code);
}

TEST_F(ClientWriteSessionTest, PostsABatchOnceItIsLargeOrLong) {
    {
        const auto session = Create(16, 1000);
        const uint64_t root = session->OpenStorageItem(u"store", nullptr);
        // Two of these reach the limit of 1000, so the properties and the item fill the first
        // batch.
        const PropertyTree large{{"Text", Common::String(250, u'x')}};  // 500 bytes
        session->WriteProperties(root, 0, large);
        session->AddItem(root, {.Uid = {u"item"}, .Properties = {{0, large}}});
        // An added blob counts 40 bytes on top of its data. 960 makes exactly 1000, which posts
        // the batch.
        session->AddBlob(root, {{1}, Data(std::string(960, 'x'))});
        // 959 makes 999, one short of the limit, so the close of the root still fits in with its
        // 16 bytes, and Close posts the batch.
        session->AddBlob(root, {{1}, Data(std::string(959, 'x'))});
        session->CloseItem(root, true);
        session->Close(true);
        const auto batches = bridge->TakeBatches();
        ASSERT_EQ(batches.size(), 3u);
        EXPECT_EQ(batches[0]->Kinds.size(), 2u);
        EXPECT_EQ(batches[1]->DataSize, 1000u);
        EXPECT_EQ(batches[2]->DataSize, 999u + 16u);
    }
    {
        const auto session = Create();
        const uint64_t root = session->OpenStorageItem(u"store", nullptr);
        // With the close of the root this makes 4096 operations, which still go out as one batch.
        for (int i = 0; i < 4095; ++i) session->AddItem(root, {.Uid = {u"item"}});
        session->CloseItem(root, true);
        session->Close(true);
        EXPECT_EQ(bridge->TakeBatches().size(), 1u);
    }
    // A session that was never used can be closed and posts nothing.
    Create()->Close(true);
    EXPECT_THAT(bridge->TakeBatches(), IsEmpty());
}

TEST_F(ClientWriteSessionTest, HoldsWritersBackWhileMuchWaits) {
    const auto session = Create(2, 1000);  // so 2000 bytes of blobs
    const uint64_t root = session->OpenStorageItem(u"store", nullptr);
    const auto write = [&](uint64_t blob, size_t size) {
        session->WriteToBlob(blob, 0, Data(std::string(size, 'x')), true);
    };
    // The blob created first is the one whose data can go out. What is written to the next one has
    // to be kept until then.
    const uint64_t current = session->CreateBlob(root, {1});
    const uint64_t next = session->CreateBlob(root, {2});
    write(next, 5000);  // more than there is room for, but nothing else waits
    // Runs on another thread, since it can't return before the first blob is closed.
    auto blocked = BlockedCall([&] { write(next, 1); });
    EXPECT_TRUE(IsBlocked(blocked));
    // The current blob must not be held back, however much waits behind it. Otherwise it could
    // never be finished and the waiting writer never released.
    write(current, 10);
    session->CloseBlob(current, true);
    blocked.get();

    std::vector<uint64_t> blobs;
    // These wait behind the blob that is current now. The number of waiting blobs is limited as
    // well as their bytes, and the 33rd has to wait.
    for (int i = 0; i < 32; ++i) blobs.push_back(session->CreateBlob(root, {3}));
    auto another = BlockedCall([&] { return session->CreateBlob(root, {3}); });
    EXPECT_TRUE(IsBlocked(another));
    session->AddItem(root, {.Uid = {u"no blob"}});
    // Makes the first of the 32 current, which leaves room for the blocked call.
    session->CloseBlob(next, true);
    blobs.push_back(another.get());
    for (const uint64_t blob : blobs) session->CloseBlob(blob, true);

    session->CloseItem(root, true);
    session->Close(true);
}

TEST_F(ClientWriteSessionTest, HoldsWritersBackWhileTheBridgeIsSlow) {
    // The gate has to be shut before the session posts its first batch.
    const auto let_go = HoldBatches();
    const auto session = Create(2, 1000);
    const uint64_t root = session->OpenStorageItem(u"store", nullptr);
    const uint64_t draft = session->CreateItem(root, 0, {u"x"}, false);
    const uint64_t blob = session->CreateBlob(draft, {1});
    const auto fill = [&] { session->WriteProperties(root, 0, {{"Text", std::string(950, 'x')}}); };
    // Each call fills a batch. One ends up with the bridge and two in the queue, which is its
    // limit, so the fourth call blocks.
    for (int i = 0; i < 2; ++i) fill();
    fill();  // once the bridge has been given the first
    auto full = BlockedCall(fill);
    EXPECT_TRUE(IsBlocked(full));
    session->CloseBlob(blob, false);  // what is abandoned doesn't wait
    session->CloseItem(draft, false);
    let_go();
    full.get();
    session->CloseItem(root, true);
    session->Close(true);
    // Four full batches and one with the rest.
    EXPECT_EQ(bridge->TakeBatches().size(), 5u);
}

TEST_F(ClientWriteSessionTest, FailsForGoodWithTheFirstError) {
    const struct {
        // The code that the call has to fail with. TaskFailed stands for an error of the bridge,
        // which is then the reason; the other cases fail before a batch is posted.
        uint32_t code;
        std::function<void(ClientWriteSession& session, uint64_t root)> call;
    } cases[] = {
        {Messages::ExpressionTestFailed.code,
         [](auto& session, uint64_t root) { session.CreateItem(root + 5, 0, {u"a"}, false); }},
        {Messages::ExpressionTestFailed.code,
         [](auto& session, uint64_t root) {
             session.CreateItem(root, 0, {u"a"}, false);
             // The first close is fine even with a child open; the second is the mistake.
             session.CloseItem(root, true);
             session.CloseItem(root, true);
         }},
        {Messages::ExpressionTestFailed.code,
         [](auto& session, uint64_t root) {
             const uint64_t blob = session.CreateBlob(root, {1});
             session.CloseBlob(blob, true);
             session.TruncateBlob(blob, 0);
         }},
        {Messages::ExpressionTestFailed.code, [](auto& session, uint64_t) { session.Close(true); }},
        {Messages::ExpressionTestFailed.code,
         [](auto& session, uint64_t root) {
             // Closing the item doesn't close its blob, so Close(true) finds the session
             // unfinished.
             session.CreateBlob(root, {1});
             session.CloseItem(root, true);
             session.Close(true);
         }},
        {Messages::TaskFailed.code,
         [](auto& session, uint64_t root) {
             session.CloseItem(root, true);
             session.Close(true);
         }},
        {Messages::TaskFailed.code,
         [](auto& session, uint64_t root) {
             // Ends because the loop fills a batch sooner or later, and the failure to post it
             // reaches a following call.
             for (;;) session.AddItem(root, {.Uid = {u"item"}});
         }},
        {Messages::Canceled.code,
         [](auto& session, uint64_t root) {
             session.Cancel();
             session.CloseItem(root, true);
         }},
        {Messages::ObjectInvalid.code,
         [](auto& session, uint64_t root) {
             session.Close(false);
             session.CloseItem(root, true);
         }},
    };
    bridge->OnCall = [](const std::string& call) {
        if (call == "PostBatch") throw Error(Common::ErrorCode(5), "lost");
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const auto session = Create();
        const uint64_t root = session->OpenStorageItem(u"store", nullptr);
        const Error error = ThrownError([&] { c.call(*session, root); });
        EXPECT_EQ(error.GetCode(), c.code);
        EXPECT_EQ(error.GetReason().GetCode(), c.code == Messages::TaskFailed.code ? 5u : 0u);
        // The same record means that the first error was kept and not replaced by one about the
        // later call.
        EXPECT_EQ(ThrownError([&] { session->Close(true); }).GetRecord(), error.GetRecord());
        EXPECT_THAT(bridge->TakeBatches(), IsEmpty());
    }

    // An error from opening comes through with its own code and doesn't spoil the session, which
    // can still be closed with success.
    bridge->OnCall = [](const std::string&) { throw Error(Common::ErrorCode(6), "no such store"); };
    const auto session = Create();
    EXPECT_EQ(ThrownError([&] { session->OpenStorageItem(u"x", nullptr); }).GetCode(), 6u);
    session->Close(true);
}

// Each way to wait for the bridge, ended by a cancel while the bridge still has the batch.
TEST_F(ClientWriteSessionTest, LetsNobodyWaitOnceItIsCancelled) {
    const auto session = Create(1, 100);
    const uint64_t root = session->OpenStorageItem(u"store", nullptr);
    const auto let_go = HoldBatches();
    const auto data = Data(std::string(100, 'x'));
    const uint64_t blob = session->CreateBlob(root, {1});
    // 100 bytes fill a batch, which the bridge takes and then holds until the gate opens.
    session->WriteToBlob(blob, 0, data, true);
    // The local pointer is gone after the lambda, so the session alone keeps this buffer, waiting
    // behind the open blob. Once it has expired, the cancel has released it.
    const std::weak_ptr<Buffer> dropped = [&] {
        const auto waiting = Data("waiting");
        session->AddBlob(root, {{1}, waiting});
        return waiting;
    }();
    const uint64_t waiting_blob = session->CreateBlob(root, {2});

    std::vector<std::future<Error>> calls;
    const auto block = [&](auto call) {
        calls.push_back(BlockedCall([=] { return ThrownError(call); }));
        EXPECT_TRUE(IsBlocked(calls.back()));
    };
    // Blocked by the limit on waiting blob data: 7 bytes wait already, and 100 more don't fit.
    block([=] { session->WriteToBlob(waiting_blob, 0, data, true); });
    block([=] { session->AddItem(root, {.Uid = {u"x"}, .Blob = BlobData{{1}, data}}); });
    session->WriteToBlob(blob, 0, data, true);  // one batch waits, one is with the bridge
    // Not about blobs: the queue of one batch is full, and so there is no room for an operation.
    block([=] { session->RemoveChild(root, u"x"); });
    block([=] { session->OpenStorageItem(u"x", nullptr); });
    block([=] { session->Close(true); });
    session->Cancel();
    // The gate is still shut here, so it is the cancel that ends these calls.
    for (auto& call : calls) EXPECT_EQ(call.get().GetCode(), Messages::Canceled.code);
    EXPECT_TRUE(dropped.expired());

    // The bridge finishes the batch it had been given. The one in the queue was dropped, so one
    // batch arrives in all.
    let_go();
    session->Close(false);
    EXPECT_EQ(bridge->TakeBatches().size(), 1u);
}

// Takes two batches ahead.
struct SendingBridge final : RecordingBridge, PrefetchingWriteOperationsBatchSender {
    uint64_t PrefetchBatch(const std::shared_ptr<WriteOperationsBatch>& batch) override {
        std::unique_lock lock(mutex);
        // Waits for room or for an error. Without the second condition a sender that has given up
        // would leave this thread waiting forever.
        changed.wait(lock, [this] { return batches.size() < 2 || error; });
        Common::ThrowIfError(error);
        batches[++last] = batch;
        return last;
    }
    void SendBatch(uint64_t prefetched) override {
        // The pointer is copied under the lock and posted without it, so that another batch can be
        // prefetched meanwhile.
        std::shared_ptr<WriteOperationsBatch> batch;
        {
            const std::lock_guard guard(mutex);
            batch = batches.at(prefetched);
        }
        PostBatch(batch);
        const std::lock_guard guard(mutex);
        // Done after posting, so a batch on its way still counts as one of the two. If PostBatch
        // throws, the batch keeps its place, and it takes Terminate to wake a waiting prefetch.
        batches.erase(prefetched);
        changed.notify_all();
    }
    void Terminate(const Error& reason) override {
        const std::lock_guard guard(mutex);
        error = reason;
        changed.notify_all();
    }

    // Guards the batches, the last number and the error.
    std::mutex mutex;
    std::condition_variable changed;
    std::map<uint64_t, std::shared_ptr<WriteOperationsBatch>> batches;
    uint64_t last = 0;
    Error error;
};

TEST(ClientWriteSessionOverASender, SendsBatchesInTheirOrder) {
    const auto bridge = std::make_shared<SendingBridge>();
    // The failing run has to be the second: both share the bridge, where neither the hook nor a
    // stored error is ever reset.
    for (const bool fails : {false, true}) {
        if (fails)
            bridge->OnCall = [](const std::string& call) {
                if (call == "PostBatch") throw Error(Common::ErrorCode(5), "lost");
            };
        // With a limit of one byte each operation fills a batch, so the order between batches is
        // put to the test.
        const auto session = CreateBatchingClientWriteSession(bridge, 3, 1);
        // Covers the whole run, since sending happens apart from the calls and a failure can
        // surface in any later one.
        const Error error = ThrownError([&] {
            const uint64_t root = session->OpenStorageItem(u"store", nullptr);
            for (uint32_t i = 0; i < 100; ++i)
                session->AddItem(root, {.Rank = i, .Uid = {u"item"}});
            session->CloseItem(root, true);
            session->Close(true);
        });
        // Searches for the bridge's code, which may be wrapped in another error.
        EXPECT_EQ(error.FindByCode(5).GetCode(), fails ? 5u : 0u);
        // Ranks have to run from 0 to 99 across the batches, so a lost, doubled or swapped one
        // shows.
        uint32_t rank = 0;
        for (const auto& batch : bridge->TakeBatches())
            for (const auto& added : batch->AddItems) EXPECT_EQ(added.Rank, rank++);
        EXPECT_EQ(rank, fails ? 0u : 100u);
    }
}

}  // namespace
}  // namespace VizOdiziv
