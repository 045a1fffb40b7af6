/*
 * Tests a write session by posting batches of operations to it and comparing the calls that reach
 * a recording storage with the expected ones. Open starts a session on that storage and opens its
 * root as kRoot, Post hands over a batch, and Commit closes the root, commits and returns the
 * calls. The session writes on another thread than the one that posts, so a failure shows up in a
 * later call, and some tests use promises to hold the writer at a chosen operation.
 */
#include "archive/sessions/local/execute_batches.h"

#include <gmock/gmock.h>

#include <future>

#include "archive/items/messages.h"
#include "archive/items/readers/item_by_uid_finder.h"
#include "archive/items/readers/joined_storages.h"
#include "archive/sessions/local/messages.h"
#include "core/file/messages.h"
#include "io/messages.h"
#include "support/blocked_call.h"
#include "support/item_tree.h"
#include "support/recording_storage.h"
#include "support/thrown_error.h"
#include "tasks/messages.h"

namespace VizOdiziv {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr uint32_t kExpressionFailed = 0x15D001F;
constexpr uint64_t kRoot = 1;

std::shared_ptr<Buffer> ToBuffer(std::string_view text) {
    return VizOdiziv::ToBuffer(text.data(), text.size());
}

// Writes batches as a client would.
struct Batch : WriteOperationsBatch {
    // Kinds holds the order of the whole batch, while the details of an operation go to the list
    // of its kind. The two must stay in step: the second CreateItem in Kinds belongs to
    // CreateItems[1]. These methods therefore add to both, and return the batch for chaining.
    Batch& CreateItem(uint64_t handle, const char16_t* name, uint64_t parent = kRoot,
                      bool is_referenced = false) {
        Kinds.push_back(WriteOperationKind::CreateItem);
        CreateItems.push_back({handle, parent, 0, {name, 0, 200}, is_referenced});
        return *this;
    }
    Batch& UpdateItem(UpdateItemOperation operation) {
        Kinds.push_back(WriteOperationKind::UpdateItem);
        UpdateItems.push_back(std::move(operation));
        return *this;
    }
    Batch& AddReference(uint64_t handle, const char16_t* path) {
        return UpdateItem({handle, {}, {{path, 0, 100}}, {}});
    }
    Batch& CloseItem(uint64_t handle, bool commit = true) {
        Kinds.push_back(WriteOperationKind::CloseItem);
        CloseItems.push_back({handle, commit});
        return *this;
    }
    Batch& AddItem(const char16_t* name, uint64_t parent = kRoot) {
        Kinds.push_back(WriteOperationKind::AddItem);
        AddItems.push_back({0, parent, 0, {name}, {}, {}});
        return *this;
    }
    Batch& CreateBlob(uint64_t handle, uint64_t item) {
        Kinds.push_back(WriteOperationKind::CreateBlob);
        CreateBlobs.push_back({handle, item, {}});
        return *this;
    }
    Batch& AppendBlob(AppendBlobOperation operation) {
        Kinds.push_back(WriteOperationKind::AppendBlob);
        AppendBlobs.push_back(std::move(operation));
        return *this;
    }
    Batch& CloseBlob(uint64_t handle, bool commit = true) {
        Kinds.push_back(WriteOperationKind::CloseBlob);
        CloseBlobs.push_back({handle, commit});
        return *this;
    }
};

class WriteSessionTest : public testing::Test {
protected:
    void Open(bool is_postponing = false) {
        // The entry named other has no storage behind it, which one test uses to see an open fail.
        // The resolver and the parameters are taken here, so ShowItems and changes to parameters_
        // must come first.
        session_ = CreateWriteSessionOverItemWriters(
            {{u"other", nullptr, nullptr, {}}, {u"store", nullptr, storage_, {is_postponing}}},
            canceller_, resolver_, parameters_, true);
        session_->OpenStorageItem(u"store", kRoot, nullptr);
    }
    // Shows these items to all sessions that are opened afterwards.
    void ShowItems(std::vector<TreeItem> items) {
        finder_ = std::make_shared<ItemByUidFinder>();
        resolver_ = CreateSessionLinkResolver(
            {std::make_shared<ItemTree>(TreeItem{.Children = std::move(items)})}, finder_);
    }
    void Post(Batch batch) {
        // This cuts the Batch down to its base class, which loses nothing, as Batch adds only
        // methods.
        session_->PostBatch(std::make_shared<WriteOperationsBatch>(std::move(batch)));
    }
    // The calls, without the first and the last, which are those of the root.
    std::vector<std::string> Commit() {
        Post(Batch().CloseItem(kRoot));
        // The commit returns after the posted batches have been carried out, so the list of calls
        // is complete by then.
        session_->Close(true);
        auto calls = storage_->TakeCalls();
        EXPECT_GE(calls.size(), 2u);
        return {calls.begin() + 1, calls.end() - 1};
    }
    // What a commit throws after this batch, as the reason for which the task failed.
    uint32_t GetFailure(Batch batch) {
        Open();
        Post(std::move(batch));
        // The root stays open here, which a commit refuses as well, but with the code on the error
        // itself. The failure of an operation comes wrapped, so its code is looked up in the
        // reason.
        return ThrownError([&] { session_->Close(true); }).GetReason().GetCode();
    }

    const std::shared_ptr<RecordingStorage> storage_ = std::make_shared<RecordingStorage>();
    const std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();
    std::shared_ptr<ItemByUidFinder> finder_;
    std::shared_ptr<LinkResolver> resolver_;
    ArchiveOpenParameters parameters_;
    std::shared_ptr<WriteSession> session_;
};

TEST_F(WriteSessionTest, CarriesOutOperationsInTheirOrder) {
    Open();
    // Rank 1 stands before rank 0 here, yet rank 0 is written first. Within one update, properties
    // come before references, and these before removed children.
    Post(Batch()
             .CreateItem(2, u"a")
             .CreateItem(3, u"b", 2, true)
             .UpdateItem({.Handle = 3,
                          .Properties = {{1, {{"Size", uint64_t{5}}}}, {0, {{"Kind", true}}}},
                          .References = {{u"old", 0, 100}},
                          .RemovedChildren = {u"gone"}}));
    // Data without an offset is written where the blob stands, while the Offset of 9 adds a
    // SetPosition before the write. PWrite and Truncate carry their 1 and 7 in the call itself and
    // need no SetPosition.
    Post(Batch()
             .CreateBlob(4, 3)
             .AppendBlob({.Handle = 4, .Data = ToBuffer("one")})
             .AppendBlob({.Handle = 4, .Data = ToBuffer("two"), .Offset = 9})
             .AppendBlob({4, ToBuffer("three"), 1, AppendBlobOperation::PWrite})
             .AppendBlob({4, ToBuffer(""), 7, AppendBlobOperation::Truncate})
             .CloseBlob(4)
             .CreateBlob(5, 3)
             .CloseBlob(5, false)
             .CloseItem(3));
    Batch last = Batch().AddItem(u"c", 2).AddItem(u"d", 2).CloseItem(2, false);
    last.AddItems[1].Blob = {{0, 0, {}, ToBuffer("data")}};
    // AddBlob goes to the front of Kinds, so it is carried out before both AddItem operations
    // although its entry is filled in last. Item 2 is a, hence WriteBlob a comes before AddChild
    // a/c.
    last.Kinds.insert(last.Kinds.begin(), WriteOperationKind::AddBlob);
    last.AddBlobs.push_back({0, 2, {}, ToBuffer("blob")});
    Post(last);

    EXPECT_THAT(
        Commit(),
        ElementsAre("CreateChild a", "CreateReferencedChild a/b", "WriteProperties a/b 0 Kind=1",
                    "WriteProperties a/b 1 Size=5", "AddChildReference a/b old",
                    "RemoveChild a/b/gone", "CreateBlob a/b", "Write a/b one", "SetPosition a/b 9",
                    "Write a/b two", "PWrite a/b 1 three", "Truncate a/b 7", "CloseBlob a/b",
                    "CreateBlob a/b", "DropBlob a/b", "Close a/b", "WriteBlob a blob",
                    "AddChild a/c", "AddChild a/d data", "Drop a"));
    EXPECT_EQ(ThrownError([&] { session_->Close(true); }).GetCode(), Messages::ObjectInvalid.code);
    EXPECT_EQ(ThrownError([&] { Post({}); }).GetCode(), Messages::ObjectInvalid.code);
}

TEST_F(WriteSessionTest, EndsNoItemBesideAnOpenBlobWhereTheStorageAsksForThat) {
    const auto batch = Batch()
                           .CreateItem(2, u"a")
                           .CreateItem(3, u"b", 2)
                           .CreateItem(4, u"c", 2)
                           .CreateBlob(5, 4)
                           .CloseItem(3)
                           .AddReference(4, u"old")
                           .CloseItem(4, false)
                           .AddItem(u"d", 2)
                           .CloseItem(2)
                           .CloseBlob(5);
    Open(false);
    Post(batch);
    EXPECT_THAT(Commit(), ElementsAre("CreateChild a", "CreateChild a/b", "CreateChild a/c",
                                      "CreateBlob a/c", "Close a/b", "AddChildReference a/c old",
                                      "Drop a/c", "AddChild a/d", "Close a", "CloseBlob a/c"));
    // Now the first CloseItem waits for the blob, although the blob belongs to the sibling a/c.
    // What follows it waits too and keeps its order, so only CloseBlob moves ahead.
    Open(true);
    Post(batch);
    EXPECT_THAT(Commit(),
                ElementsAre("CreateChild a", "CreateChild a/b", "CreateChild a/c", "CreateBlob a/c",
                            "CloseBlob a/c", "Close a/b", "AddChildReference a/c old", "Drop a/c",
                            "AddChild a/d", "Close a"));

    // They don't wait in any number.
    Open(true);
    Post(Batch().CreateBlob(2, kRoot));
    Batch items;
    for (int i = 0; i < 10'001; ++i) items.AddItem(u"a");
    Post(items);
    Post(Batch().CloseBlob(2));
    const auto calls = Commit();
    // Call 0 is CreateBlob, calls 1 to 10000 are AddChild, and the last AddChild comes after
    // CloseBlob. So 10000 waiting items were written although the blob was still open, and just
    // the one after them had to wait for it.
    EXPECT_EQ(calls[10'001], "CloseBlob ");
}

TEST_F(WriteSessionTest, CopiesWhatASyntheticBackupRefersTo) {
    // The child with the empty name is left out of the copy. The item round holds a reference back
    // to itself two levels down, so copying it would never come to an end.
    ShowItems({{.Uid = {u"old", 0, 100},
                .Properties = {{0, {{"BackupTime", uint64_t{100}}, {"Size", uint64_t{1}}}}},
                .Children = {{.Uid = {u"a", 0, 100}, .Children = {{.Uid = {u"b", 0, 100}}}},
                             {.Uid = {u"", 0, 100}},
                             {.Uid = {u"c", 0, 100}}}},
               {.Uid = {u"round", 0, 100},
                .Children = {{.Uid = {u"a", 0, 100},
                              .Children = {{.Uid = {u"round", 0, 100}, .IsReference = true}}}}}});
    parameters_.WriteOptions.emplace().CopiesReferencedItems = true;
    Open();
    // Blob 3 is open when the reference arrives, and the copy begins only after CloseBlob, though
    // the storage hasn't asked for postponing. BackupTime becomes 200, the time that CreateItem
    // gives to new. The reference to new/own bears that time too and is written as a reference,
    // not copied.
    Post(Batch()
             .CreateItem(2, u"new")
             .CreateBlob(3, 2)
             .AddReference(2, u"old")
             .UpdateItem({2, {}, {{u"new/own", 0, 200}}, {}})
             .CloseItem(2)
             .CloseBlob(3));
    EXPECT_THAT(
        Commit(),
        ElementsAre("CreateChild new", "CreateBlob new", "CloseBlob new", "CreateChild new/old",
                    "WriteProperties new/old 0 BackupTime=200 Size=1", "CreateChild new/old/a",
                    "CreateChild new/old/a/b", "Close new/old/a/b", "Close new/old/a",
                    "CreateChild new/old/c", "Close new/old/c", "Close new/old",
                    "AddChildReference new new/own", "Close new"));

    EXPECT_EQ(GetFailure(Batch().AddReference(kRoot, u"none")), Messages::ItemNotResolved.code);
    EXPECT_EQ(GetFailure(Batch().AddReference(kRoot, u"round")), Messages::ItemNotResolved.code)
        << "it holds itself";
}

TEST_F(WriteSessionTest, TakesOtherCallsWhileItWrites) {
    std::promise<void> start, finish;
    // The callback runs inside the storage call, so waiting in it stops the writer there. A
    // promise can be set only once, hence just one AddChild a may occur.
    storage_->OnCall = [&](const std::string& call) {
        if (call != "AddChild a") return;
        start.set_value();
        finish.get_future().wait();
    };
    Open();
    Post(Batch().AddItem(u"a"));
    start.get_future().wait();
    const auto calls = BlockedCall([&] {
        session_->SetWriteSpeed(5);
        session_->OpenStorageItem(u"store", 2, nullptr);
    });
    EXPECT_FALSE(IsBlocked(calls));
    finish.set_value();
    session_->Close(false);
}

TEST_F(WriteSessionTest, RefusesWhatMakesNoSense) {
    EXPECT_EQ(GetFailure(Batch().CloseItem(9)), kExpressionFailed);
    EXPECT_EQ(GetFailure(Batch().CreateItem(2, u"a", 9)), kExpressionFailed);
    EXPECT_EQ(GetFailure(Batch().CloseBlob(9)), kExpressionFailed);
    const auto mode = static_cast<AppendBlobOperation::WriteMode>(3);
    EXPECT_EQ(GetFailure(Batch().CreateBlob(2, kRoot).AppendBlob({2, ToBuffer(""), 0, mode})),
              Messages::OperationNotSupported.code);
    Batch unknown, missing;
    // Kinds is set directly to build what the helpers can't: a kind that isn't known, and an
    // AddItem without an entry in AddItems.
    unknown.Kinds = {static_cast<WriteOperationKind>(8)};
    missing.Kinds = {WriteOperationKind::AddItem};
    EXPECT_EQ(GetFailure(unknown), Messages::WriteOperationNotSupported.code);
    EXPECT_EQ(GetFailure(missing), Messages::InvalidEnumerator.code);

    Open();
    EXPECT_EQ(ThrownError([&] { session_->Close(true); }).GetCode(), kExpressionFailed)
        << "the root is open";
    Open();
    const Common::Error error =
        ThrownError([&] { session_->OpenStorageItem(u"other", 2, nullptr); });
    EXPECT_EQ(error.GetCode(), Messages::DataStoreNotOpened.code);
    EXPECT_EQ(error.GetReason().GetCode(), kExpressionFailed);
}

TEST_F(WriteSessionTest, TellsAFailureToEveryLaterCall) {
    storage_->OnCall = [](const std::string& call) {
        // The throw comes before the storage records the call, so AddChild b is not in the list
        // below.
        if (call == "AddChild b") throw Common::Error(Messages::ItemPropertiesNotFound, 7);
    };
    Open();
    const auto failed_post = [&] {
        Post(Batch().AddItem(u"a").AddItem(u"b").AddItem(u"c"));
        // The failure happens on the writer's thread, and Post may still accept batches for a
        // while. The loop goes on until a Post throws.
        for (;;) Post(Batch().AddItem(u"d"));
    };
    const uint32_t code = Messages::ItemPropertiesNotFound.code;
    EXPECT_TRUE(ThrownError(failed_post).FindByCode(code));
    EXPECT_TRUE(ThrownError([&] { session_->Close(true); }).FindByCode(code));
    EXPECT_THAT(storage_->TakeCalls(), ElementsAre("OpenRoot", "AddChild a", "Drop "));
}

TEST_F(WriteSessionTest, DropsWhatWaitsWhenItIsNotCommitted) {
    parameters_.SessionOptions["BackupBatchQueueLimit"] = uint64_t{1};
    std::promise<void> start, finish;
    storage_->OnCall = [&](const std::string& call) {
        if (call != "AddChild a") return;
        start.set_value();
        finish.get_future().wait();
    };
    Open();
    Post(Batch().AddItem(u"a").AddItem(u"b"));
    // The first batch must have left the queue before c is posted. Then c takes the only place,
    // and d has to wait.
    start.get_future().wait();
    Post(Batch().AddItem(u"c"));
    auto waiting = BlockedCall([&] { return ThrownError([&] { Post(Batch().AddItem(u"d")); }); });
    EXPECT_TRUE(IsBlocked(waiting)) << "there is room for one batch";

    auto closing = BlockedCall([&] { return ThrownError([&] { session_->Close(false); }); });
    EXPECT_EQ(waiting.get().GetCode(), Messages::ObjectInvalid.code);
    EXPECT_TRUE(IsBlocked(closing)) << "the operation at work ends first";
    EXPECT_TRUE(canceller_->IsCanceled()) << "it may be reading what it copies";
    finish.set_value();
    EXPECT_FALSE(closing.get());
    // Neither b, from the batch at work, nor the queued c is written. The root is dropped, and its
    // path is empty.
    EXPECT_THAT(storage_->TakeCalls(), ElementsAre("OpenRoot", "AddChild a", "Drop "));
    session_->SetWriteSpeed(5);
    EXPECT_THAT(storage_->TakeCalls(), IsEmpty());
}

TEST_F(WriteSessionTest, EndsWhenItIsCancelled) {
    storage_->OnCall = [&](const std::string& call) {
        // The cancel comes in the middle of the call for a, which is still completed; b, from the
        // same batch, is no longer begun.
        if (call == "AddChild a") canceller_->Cancel();
    };
    Open();
    session_->SetWriteSpeed(5);
    Post(Batch().AddItem(u"a").AddItem(u"b"));
    EXPECT_TRUE(ThrownError([&] { session_->Close(true); }).FindByCode(Messages::Canceled.code));
    EXPECT_THAT(storage_->TakeCalls(),
                ElementsAre("OpenRoot", "SetWriteSpeed 5", "AddChild a", "Drop "));
}

}  // namespace
}  // namespace VizOdiziv
