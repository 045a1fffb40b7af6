#include "archive/sessions/client/collect_batches.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <mutex>

#include "archive/items/archive_thread.h"
#include "archive/items/handle_generator.h"
#include "core/common/exception.h"
#include "core/file/messages.h"
#include "tasks/messages.h"
#include "tasks/simple_task_workflow.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

constexpr size_t kMostOperations = 4096;  // in a batch
constexpr size_t kMostWaitingBlobs = 32;

// One worker, there from the start: a push can't fail for want of a thread.
Concurrency::SimpleTaskWorkflowSettings MakeWorkerSettings() {
    Concurrency::SimpleTaskWorkflowSettings settings;
    settings.WorkersCount = 1;
    settings.DynamicWorkers = false;
    return SetArchiveThreadEnvironment(settings);
}

// The bridge gets one blob after another, as most storages write them. So only the first of the
// open ones goes into the batch, and the others wait in lists of their own until it is closed.
//
//     items, first blob -----------> batch -> full batches -> bridge
//     other blobs -> their lists ------^
//
// A call waits before it changes anything, never half-way: what other threads write meanwhile would
// come between its operations.
class BatchingClientWriteSession final : public ClientWriteSession {
public:
    BatchingClientWriteSession(std::shared_ptr<ArchiveSessionBridge> bridge, uint32_t queue_limit,
                               uint64_t batch_size_limit)
        : bridge_(std::move(bridge)),
          sender_(dynamic_cast<PrefetchingWriteOperationsBatchSender*>(bridge_.get())),
          most_batches_(std::max(1u, queue_limit)),
          batch_size_limit_(batch_size_limit) {
        Start(posting_);
        if (sender_) Start(sending_);
    }
    ~BatchingClientWriteSession() override { Close(false); }

    uint64_t OpenStorageItem(const String& storage_name,
                             const StorageItemOptions& options) override {
        const uint64_t item = handles_.Generate();
        Run([] {});  // throws what the session has failed with
        bridge_->OpenStorageItem(storage_name, item, options);
        Run([&] { items_[item]; });
        return item;
    }
    uint64_t CreateItem(uint64_t parent, uint32_t rank, const ItemUid& uid,
                        bool is_referenced) override {
        const uint64_t item = handles_.Generate();
        CreateItemOperation operation{item, parent, rank, uid, is_referenced};
        Run([&] {
            ++FindItem(parent).Parts;
            items_[item].Parent = parent;
            AddToBatch(std::move(operation));
        });
        return item;
    }
    void WriteProperties(uint64_t item, uint32_t rank, const PropertyTree& properties) override {
        UpdateItemOperation operation{.Handle = item};
        operation.Properties.emplace(rank, properties);
        Update(item, std::move(operation));
    }
    void CreateReference(uint64_t item, const ItemUid& uid) override {
        Update(item, UpdateItemOperation{.Handle = item, .References = {uid}});
    }
    void RemoveChild(uint64_t item, const String& name) override {
        Update(item, UpdateItemOperation{.Handle = item, .RemovedChildren = {name}});
    }
    // Whoever abandons something doesn't wait: that is what destructors do.
    void CloseItem(uint64_t item, bool commit) override {
        Run([&] { return !commit || HasRoom(); },
            [&] {
                FindItem(item).Commit = commit;
                EndPart(item);
            });
    }
    void AddItem(uint64_t parent, ChildItemData child) override {
        const uint64_t item = handles_.Generate();
        AddItemOperation operation{
            item, parent, child.Rank, std::move(child.Uid), std::move(child.Properties), {}};
        if (!child.Blob) return Update(parent, std::move(operation));
        operation.Blob = {item, item, child.Blob->Tag, std::move(child.Blob->Data)};
        BeginBlob({.Handle = item, .Item = parent, .IsClosed = true}, std::move(operation));
    }

    uint64_t CreateBlob(uint64_t item, const BlockInfo& tag) override {
        const uint64_t blob = handles_.Generate();
        BeginBlob({.Handle = blob, .Item = item}, CreateBlobOperation{blob, item, tag});
        return blob;
    }
    void AddBlob(uint64_t item, const BlobData& data) override {
        const uint64_t blob = handles_.Generate();
        BeginBlob({.Handle = blob, .Item = item, .IsClosed = true},
                  AddBlobOperation{blob, item, data.Tag, data.Data});
    }
    void WriteToBlob(uint64_t blob, uint64_t position, std::shared_ptr<Buffer> data,
                     bool is_sequential) override {
        ChangeBlob(blob, AppendBlobOperation{blob, std::move(data), position,
                                             is_sequential ? AppendBlobOperation::Write
                                                           : AppendBlobOperation::PWrite});
    }
    void TruncateBlob(uint64_t blob, uint64_t size) override {
        ChangeBlob(blob, AppendBlobOperation{blob, CreateEmptyBuffer(), size,
                                             AppendBlobOperation::Truncate});
    }
    void CloseBlob(uint64_t blob, bool commit) override {
        Run([&] { return !commit || HasRoom(); },
            [&] {
                OpenBlob& closed = FindBlob(blob);
                closed.IsClosed = true;
                AddToBlob(closed, CloseBlobOperation{blob, commit});
            });
    }

    void Close(bool commit) override;
    void Cancel() override { Fail(Error(Messages::Canceled)); }

private:
    class BatchTask;

    struct OpenItem {
        uint64_t Parent = 0;
        uint64_t Parts = 1;          // children and blobs that have not ended, and the item itself
        std::optional<bool> Commit;  // once it was closed
    };
    struct OpenBlob {
        uint64_t Handle = 0;
        uint64_t Item = 0;
        bool IsClosed = false;
        std::vector<WriteOperation> Waiting = {};
        uint64_t WaitingData = 0;
    };

    static void Start(Concurrency::TaskWorkflow& workflow) {
        workflow.Start();
        Common::ThrowIfError(workflow.GetError());
    }

    template <class Change>
    void Run(Change change) {
        Run([this] { return HasRoom(); }, change);
    }
    template <class Condition, class Change>
    void Run(Condition has_room, Change change);

    void Update(uint64_t item, WriteOperation operation);
    void BeginBlob(OpenBlob blob, WriteOperation operation);
    void ChangeBlob(uint64_t blob, WriteOperation operation);

    // All below but Fail are called under the lock.
    OpenItem& FindItem(uint64_t handle);
    OpenBlob& FindBlob(uint64_t handle);
    bool HasRoom() const { return queued_batches_ < most_batches_; }
    bool HasRoomFor(uint64_t data_size) const;  // of blobs that wait
    void AddToBlob(OpenBlob& blob, WriteOperation operation, uint64_t data_size = 0);
    void EndPart(uint64_t item);
    void AddToBatch(WriteOperation operation);
    void PostBatch();
    void Fail(const Error& error) { Fail(error, std::unique_lock(mutex_)); }
    void Fail(const Error& error, std::unique_lock<std::mutex> lock);

    const std::shared_ptr<ArchiveSessionBridge> bridge_;
    PrefetchingWriteOperationsBatchSender* const sender_;  // the same, if it is one
    const uint64_t most_batches_;
    const uint64_t batch_size_limit_;
    HandleGenerator handles_;

    std::mutex mutex_;  // guards all below but the workflows; held for no call to the bridge
    std::condition_variable changed_;
    Error error_;  // for all later calls, also after the end
    std::map<uint64_t, OpenItem> items_;
    std::deque<OpenBlob> blobs_;  // the first one never has anything that waits
    uint64_t waiting_data_ = 0;   // of all blobs, in bytes
    WriteOperationsBatch batch_;
    uint64_t queued_batches_ = 0;

    // The last members, since their workers use the others.
    Concurrency::SimpleTaskWorkflow sending_{MakeWorkerSettings()};
    Concurrency::SimpleTaskWorkflow posting_{MakeWorkerSettings()};
};

// ---- Calls of the client

// Waits until the change can be made, and makes it. When it fails half-way records may be missing,
// so the session fails.
template <class Condition, class Change>
void BatchingClientWriteSession::Run(Condition has_room, Change change) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return error_ || has_room(); });
    Common::ThrowIfError(error_);
    try {
        change();
    } catch (...) {
        Fail(Common::ConvertAnyExceptionToError(), std::move(lock));
        throw;
    }
}

void BatchingClientWriteSession::Update(uint64_t item, WriteOperation operation) {
    Run([&] {
        FindItem(item);
        AddToBatch(std::move(operation));
    });
}

void BatchingClientWriteSession::BeginBlob(OpenBlob blob, WriteOperation operation) {
    const uint64_t size = blob.IsClosed ? EstimateSize(operation) : 0;
    Run([&] { return HasRoom() && blobs_.size() <= kMostWaitingBlobs && HasRoomFor(size); },
        [&] {
            ++FindItem(blob.Item).Parts;
            AddToBlob(blobs_.emplace_back(std::move(blob)), std::move(operation), size);
        });
}

void BatchingClientWriteSession::ChangeBlob(uint64_t blob, WriteOperation operation) {
    const uint64_t size = EstimateSize(operation);
    Run(
        [&] {
            const bool is_first = !blobs_.empty() && blobs_.front().Handle == blob;
            return HasRoom() && (is_first || HasRoomFor(size));
        },
        [&] { AddToBlob(FindBlob(blob), std::move(operation), size); });
}

void BatchingClientWriteSession::Close(bool commit) {
    if (commit) {
        Run([this] {
            Common::CheckExpression(blobs_.empty(), "CurrentBlob.IsNull()");
            Common::CheckExpression(items_.empty(), "ItemClosings.empty()");
            PostBatch();
        });
    } else {
        Fail(Error(Messages::ObjectInvalid));
    }
    posting_.Stop();
    sending_.Stop();
    if (!commit) return;
    const std::lock_guard guard(mutex_);
    Common::ThrowIfError(error_);
    error_ = Error(Messages::ObjectInvalid);
}

// ---- Under the lock

BatchingClientWriteSession::OpenItem& BatchingClientWriteSession::FindItem(uint64_t handle) {
    const auto found = items_.find(handle);
    Common::CheckExpression(found != items_.end() && !found->second.Commit,
                            "dependencies != ItemClosings.end()");
    return found->second;
}

BatchingClientWriteSession::OpenBlob& BatchingClientWriteSession::FindBlob(uint64_t handle) {
    const auto found = std::ranges::find(blobs_, handle, &OpenBlob::Handle);
    Common::CheckExpression(found != blobs_.end() && !found->IsClosed, "it != container.end()");
    return *found;
}

// Data that is too much by itself gets in when no other waits.
bool BatchingClientWriteSession::HasRoomFor(uint64_t data_size) const {
    return data_size == 0 || waiting_data_ == 0 ||
           waiting_data_ + data_size <= most_batches_ * batch_size_limit_;
}

// Passes on what the first blob has, and when that is closed, what the next ones have.
void BatchingClientWriteSession::AddToBlob(OpenBlob& blob, WriteOperation operation,
                                           uint64_t data_size) {
    blob.Waiting.push_back(std::move(operation));
    blob.WaitingData += data_size;
    waiting_data_ += data_size;
    while (!blobs_.empty()) {
        OpenBlob& first = blobs_.front();
        for (WriteOperation& waiting : first.Waiting) AddToBatch(std::move(waiting));
        first.Waiting.clear();
        waiting_data_ -= std::exchange(first.WaitingData, 0);
        if (!first.IsClosed) break;
        const uint64_t item = first.Item;
        blobs_.pop_front();
        EndPart(item);
        changed_.notify_all();
    }
}

// An item ends, for the bridge, once it was closed and all of its children and blobs have ended.
void BatchingClientWriteSession::EndPart(uint64_t handle) {
    for (auto item = items_.find(handle); item != items_.end() && --item->second.Parts == 0;) {
        AddToBatch(CloseItemOperation{item->first, *item->second.Commit});
        const auto parent = items_.find(item->second.Parent);
        items_.erase(item);
        item = parent;
    }
}

void BatchingClientWriteSession::AddToBatch(WriteOperation operation) {
    batch_.Add(std::move(operation));
    if (batch_.DataSize >= batch_size_limit_ || batch_.Kinds.size() >= kMostOperations) PostBatch();
}

// ---- The workers

// What it fails with fails the session.
class BatchingClientWriteSession::BatchTask final : public Concurrency::Task {
public:
    BatchTask(BatchingClientWriteSession& session, std::function<void()> work)
        : session_(session), work_(std::move(work)) {}

private:
    void DoExecute() override { work_(); }
    void OnError(const Error& error) override { session_.Fail(error); }

    BatchingClientWriteSession& session_;
    const std::function<void()> work_;
};

void BatchingClientWriteSession::PostBatch() {
    if (batch_.Kinds.empty()) return;
    const auto batch = std::make_shared<WriteOperationsBatch>(std::exchange(batch_, {}));
    const auto post = [this, batch] {
        {
            const std::lock_guard guard(mutex_);
            --queued_batches_;
            changed_.notify_all();
        }
        if (!sender_) return bridge_->PostBatch(batch);
        const uint64_t prefetched = sender_->PrefetchBatch(batch);
        const auto send = [this, prefetched] { sender_->SendBatch(prefetched); };
        sending_.ForcePushTask(std::make_shared<BatchTask>(*this, send), 1);
    };
    posting_.ForcePushTask(std::make_shared<BatchTask>(*this, post), 1);
    ++queued_batches_;
}

// Ends every wait and drops all that waits. The first error counts.
void BatchingClientWriteSession::Fail(const Error& error, std::unique_lock<std::mutex> lock) {
    if (error_) return;
    error_ = error;
    const auto blobs = std::exchange(blobs_, {});  // freed without the lock
    const auto batch = std::exchange(batch_, {});
    changed_.notify_all();
    lock.unlock();
    posting_.Terminate(error);
    sending_.Terminate(error);
    if (sender_) sender_->Terminate(error);
}

}  // namespace

std::shared_ptr<ClientWriteSession> CreateBatchingClientWriteSession(
    std::shared_ptr<ArchiveSessionBridge> bridge, uint32_t queue_limit, uint64_t batch_size_limit) {
    return std::make_shared<BatchingClientWriteSession>(std::move(bridge), queue_limit,
                                                        batch_size_limit);
}

}  // namespace VizOdiziv
