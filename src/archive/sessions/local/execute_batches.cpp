/*
 * Carries out batches of write operations on the item writers of the storages. Clients open
 * storage roots and post batches, and a single worker runs the operations, finding items and blobs
 * by the handles in them. Storages and items are shared between both sides under a mutex, while
 * open blobs and postponed work belong to the worker until it has ended. A root has to be opened
 * before an operation uses its handle. Close ends the worker first and only then releases what is
 * still open.
 */
#include "archive/sessions/local/execute_batches.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <mutex>

#include "archive/items/archive_thread.h"
#include "archive/items/backup_properties.h"
#include "archive/items/item_writer_decorators.h"
#include "archive/items/messages.h"
#include "archive/places/locations/messages.h"
#include "archive/sessions/local/item_copier.h"
#include "archive/sessions/local/messages.h"
#include "core/common/tracing.h"
#include "io/messages.h"
#include "tasks/disposable.h"
#include "tasks/simple_task_workflow.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;

// Work that has to wait for the end of a blob fills the memory if that blob is large.
constexpr size_t kMostPostponed = 10'000;

// GetItem hands out copies of this, which share the writer and the copier. Work that was put off
// can therefore go on after the handle has left the table.
struct OpenedItem {
    std::shared_ptr<ItemWriter> Writer;
    int64_t BackupTime = 0;
    StorageProperties Storage;
    std::shared_ptr<ItemDataCopier> Copier;  // of its backup; null without write options
    bool IsBackup = false;
};

// An unknown handle is an error and never adds an entry. The reference holds until that entry is
// erased.
template <class Value>
Value& Find(std::map<uint64_t, Value>& table, uint64_t handle, Common::Here here = {}) {
    const auto found = table.find(handle);
    Common::CheckExpression(found != table.end(), "it != container.end()", here);
    return found->second;
}

// Running out means that the batch names more operations of a kind than it brought. The element is
// moved from, so each can be taken once.
template <class Operation>
Operation TakeNext(std::vector<Operation>& operations, size_t& next) {
    if (next == operations.size()) throw Error(Messages::InvalidEnumerator);
    return std::move(operations[next++]);
}

Concurrency::SimpleTaskWorkflowSettings MakeWorkflowSettings(
    const ArchiveOpenParameters& parameters) {
    Concurrency::SimpleTaskWorkflowSettings settings;
    // One worker keeps the operations from overlapping, and lets blobs_ and postponed_ do without
    // a lock.
    settings.WorkersCount = 1;
    // A limit of 0 still gives a queue of 1, while a limit of 8 stays 8.
    settings.QueueCapacity = std::max(1u, GetBackupBatchQueueLimit(parameters.SessionOptions));
    return SetArchiveThreadEnvironment(settings);
}

class WriteSessionOverItemWriters final : public WriteSession {
public:
    WriteSessionOverItemWriters(const std::vector<ItemStorage>& storages,
                                std::shared_ptr<Canceller> canceller,
                                std::shared_ptr<LinkResolver> resolver,
                                const ArchiveOpenParameters& parameters, bool can_copy)
        : canceller_(std::move(canceller)),
          can_copy_(can_copy),
          parameters_(parameters),
          is_synthetic_(parameters.WriteOptions && parameters.WriteOptions->CopiesReferencedItems),
          resolver_(std::move(resolver)),
          workflow_(MakeWorkflowSettings(parameters)) {
        // A storage without a writer is left out, so opening it fails just like an unknown name.
        // The list must be complete before the worker starts.
        for (const ItemStorage& storage : storages)
            if (storage.Writer) storages_.push_back(storage);
        workflow_.Start();
    }
    // After an earlier Close this does nothing, since the session is disposed by then.
    ~WriteSessionOverItemWriters() override {
        Common::TraceExceptionOf([this] { Close(false); });
    }

    void OpenStorageItem(const String& storage_name, uint64_t item_handle,
                         const StorageItemOptions& options) override;
    void PostBatch(const std::shared_ptr<WriteOperationsBatch>& batch) override;
    void SetWriteSpeed(uint32_t speed) override;
    void SetWriteSpeedPercent(uint32_t percent) override;
    void Close(bool commit) override;

private:
    class BatchPerformingTask;

    void ExecuteBatch(WriteOperationsBatch& batch);
    void Execute(CreateItemOperation operation);
    void Execute(UpdateItemOperation operation);
    void Execute(CloseItemOperation operation);
    void Execute(CreateBlobOperation operation);
    void Execute(AppendBlobOperation operation);
    void Execute(CloseBlobOperation operation);
    void Execute(AddItemOperation operation);
    void Execute(AddBlobOperation operation);

    // The end of an item would spoil an open blob of some storages, and a copy opens others beside
    // it. So whatever ends or copies items waits, all in its order, until no blob is open.
    void RunBetweenBlobs(const OpenedItem& item, std::function<void()> work);
    void RunPostponed();

    // A synthetic session has write options by definition, so its items have a copier, on which
    // AddReference relies.
    std::shared_ptr<ItemDataCopier> CreateCopier() const {
        return parameters_.WriteOptions ? CreateBlobAdaptingItemCopier(resolver_, parameters_)
                                        : nullptr;
    }
    void AddReference(const OpenedItem& item, const ItemUid& uid);

    // Returns a copy, so that the mutex is free again before the slow work on the writer begins.
    OpenedItem GetItem(uint64_t handle, Common::Here here = {}) {
        const std::lock_guard guard(mutex_);
        return Find(items_, handle, here);
    }
    void Release();

    const std::shared_ptr<Canceller> canceller_;
    const bool can_copy_;
    const ArchiveOpenParameters parameters_;
    const bool is_synthetic_;  // copies all that it refers to of earlier backups
    const std::shared_ptr<LinkResolver> resolver_;
    // Close disposes of it once; from then on no root can be opened and no batch posted.
    Disposable validity_;

    // Guards the next two. Never held while the worker writes: copying a folder may take hours.
    std::mutex mutex_;
    std::vector<ItemStorage> storages_;
    std::map<uint64_t, OpenedItem> items_;

    // The worker's alone, until it has ended.
    std::map<uint64_t, std::shared_ptr<RandomAccessOutputStream>> blobs_;
    std::deque<std::function<void()>> postponed_;

    Concurrency::SimpleTaskWorkflow workflow_;  // the last member, since its worker uses the others
};

// Shares the batch but merely refers to the session, which is sound because the session stops the
// workflow before its members go.
class WriteSessionOverItemWriters::BatchPerformingTask final : public Concurrency::Task {
public:
    BatchPerformingTask(WriteSessionOverItemWriters& session,
                        std::shared_ptr<WriteOperationsBatch> batch)
        : session_(session), batch_(std::move(batch)) {}

private:
    void DoExecute() override { session_.ExecuteBatch(*batch_); }

    WriteSessionOverItemWriters& session_;
    const std::shared_ptr<WriteOperationsBatch> batch_;
};

// ---- Calls of the client

void WriteSessionOverItemWriters::OpenStorageItem(const String& storage_name, uint64_t item_handle,
                                                  const StorageItemOptions& options) {
    const std::lock_guard guard(mutex_);
    // Checked under the mutex that Close takes for Release, so no item can slip into the table
    // after it was emptied.
    validity_.EnsureNotDisposed();
    try {
        const auto storage = std::ranges::find(storages_, storage_name, &ItemStorage::Name);
        Common::CheckExpression(storage != storages_.end(), "it != container.end()");
        // A root has backup time 0 and does not count as a backup. Its children take over its
        // storage properties and, unless they are backups, its copier.
        items_[item_handle] = {
            storage->Writer->OpenRoot(options ? *options : PropertyTree(), resolver_), 0,
            storage->Properties, CreateCopier()};
    } catch (const Error& error) {
        // Puts the name of the storage around the real reason, which an unknown name gets as well.
        throw Error(Messages::DataStoreNotOpened, storage_name).AddReason(error);
    }
}

void WriteSessionOverItemWriters::PostBatch(const std::shared_ptr<WriteOperationsBatch>& batch) {
    Common::CheckExpression(batch != nullptr, "batch.get()");
    validity_.EnsureNotDisposed();
    // A refused task means that the workflow takes no more. The worker's own error says why, so it
    // comes first, and ObjectInvalid is left for an end without one.
    if (workflow_.PushTask(std::make_shared<BatchPerformingTask>(*this, batch), 1)) return;
    Common::ThrowIfError(workflow_.GetError());
    throw Error(Messages::ObjectInvalid);
}

// Can come while the worker is writing, since that does not hold the mutex. After Close the list
// is empty and the call has no effect.
void WriteSessionOverItemWriters::SetWriteSpeed(uint32_t speed) {
    const std::lock_guard guard(mutex_);
    for (const ItemStorage& storage : storages_) storage.Writer->SetWriteSpeed(speed);
}

void WriteSessionOverItemWriters::SetWriteSpeedPercent(uint32_t percent) {
    const std::lock_guard guard(mutex_);
    for (const ItemStorage& storage : storages_) storage.Writer->SetWriteSpeedPercent(percent);
}

// A commit after the end throws, while a second rollback returns quietly. The first call to
// dispose of the session does all the work.
void WriteSessionOverItemWriters::Close(bool commit) {
    if (commit) validity_.EnsureNotDisposed();
    if (!validity_.Dispose()) return;
    if (!commit) {
        canceller_->Cancel();  // may end a long copy, too
        workflow_.Terminate(Error(Messages::ObjectInvalid));
    }
    // The worker has to be at its end here, since what follows touches its blobs and postponed
    // work without further protection.
    workflow_.Stop();

    const std::lock_guard guard(mutex_);
    // Noted before Release empties the tables, so that everything is let go even if one of the
    // checks below throws.
    const bool has_blobs = !blobs_.empty(), has_items = !items_.empty();
    Release();
    if (!commit) return;
    // Comes before the two checks, because a worker that failed leaves blobs and items open as a
    // mere consequence.
    Common::ThrowIfError(workflow_.GetError());
    // No open blob also means no work left waiting, since closing the last blob runs it.
    Common::CheckExpression(!has_blobs, "OutputStreams.empty()");
    Common::CheckExpression(!has_items, "OpenedItems.empty()");
}

// Streams go before the items they belong to. Items go from the highest handle down, which relies
// on children having higher handles than their parents.
void WriteSessionOverItemWriters::Release() {
    blobs_.clear();
    postponed_.clear();
    while (!items_.empty()) items_.erase(std::prev(items_.end()));  // children before their parents
    storages_.clear();
}

// ---- On the worker

void WriteSessionOverItemWriters::ExecuteBatch(WriteOperationsBatch& batch) {
    const auto lists = batch.GetLists();
    size_t next[std::tuple_size_v<decltype(lists)>] = {};  // of each list
    for (const WriteOperationKind kind : batch.Kinds) {
        canceller_->ThrowIfCanceled();
        size_t index = 0;
        const auto execute = [&](auto& operations) {
            // The kind is the place of its list in the tuple, so the order of GetLists has to
            // match the values of WriteOperationKind.
            if (index++ != size_t(kind)) return false;
            Execute(TakeNext(operations, next[size_t(kind)]));
            return true;
        };
        // Stops at the list that matches; a kind beyond the last list matches none and is refused.
        if (!std::apply([&](auto&... all) { return (execute(all) || ...); }, lists))
            throw Error(Messages::WriteOperationNotSupported, uint32_t(kind));
    }
}

void WriteSessionOverItemWriters::Execute(CreateItemOperation operation) {
    // Starts as a copy of the parent and turns into the child, which is how storage properties and
    // copier are handed down.
    OpenedItem item = GetItem(operation.ParentHandle);
    item.Writer = operation.Referenced
                      ? item.Writer->CreateReferencedChild(operation.Rank, operation.Uid)
                      : item.Writer->CreateChild(operation.Rank, operation.Uid);
    item.BackupTime = operation.Uid.BackupTime;
    item.IsBackup = IsSessionItemUid(operation.Uid);
    // A backup gets its own copier, which the items below it then share.
    if (item.IsBackup) item.Copier = CreateCopier();
    // Locked only now, as creating the child may be slow.
    const std::lock_guard guard(mutex_);
    items_[operation.Handle] = std::move(item);
}

void WriteSessionOverItemWriters::Execute(UpdateItemOperation operation) {
    const OpenedItem item = GetItem(operation.Handle);
    for (const auto& [rank, properties] : operation.Properties) {
        // The copier learns of the backup's properties before the references of the same operation
        // are dealt with below.
        if (item.IsBackup && item.Copier && rank == kBackupPropertiesRank)
            item.Copier->NoteProperties(properties);
        item.Writer->WriteProperties(rank, properties);
    }
    if (!operation.References.empty())
        RunBetweenBlobs(item, [this, item, references = std::move(operation.References)] {
            for (const ItemUid& uid : references) AddReference(item, uid);
        });
    // Done at once, even if the references above were put off.
    for (const String& name : operation.RemovedChildren) item.Writer->RemoveChild(name);
}

void WriteSessionOverItemWriters::Execute(CloseItemOperation operation) {
    OpenedItem item = GetItem(operation.Handle);
    {
        // The handle is gone right away, though the closing itself may wait; until then the writer
        // lives in the postponed work.
        const std::lock_guard guard(mutex_);
        items_.erase(operation.Handle);
    }
    // RunBetweenBlobs looks at the storage properties only, so the writer may already be moved out
    // of item. Without commit the writer is just dropped, unclosed.
    RunBetweenBlobs(item, [writer = std::move(item.Writer), commit = operation.Commit] {
        if (commit) writer->Close();
    });
}

void WriteSessionOverItemWriters::Execute(CreateBlobOperation operation) {
    // As long as this entry exists, RunBetweenBlobs may hold work back.
    blobs_[operation.Handle] = GetItem(operation.ItemHandle).Writer->CreateBlob(operation.Tag);
}

void WriteSessionOverItemWriters::Execute(AppendBlobOperation operation) {
    RandomAccessOutputStream& blob = *Find(blobs_, operation.Handle);
    switch (operation.Mode) {
        case AppendBlobOperation::Write:
            // An explicit offset moves the stream, and later writes at the current position go on
            // from there.
            if (operation.Offset != AppendBlobOperation::kCurrentPosition)
                blob.SetPosition(operation.Offset);
            return blob.Write(std::move(operation.Data));
        case AppendBlobOperation::PWrite:
            return blob.PWrite(operation.Offset, std::move(operation.Data));
        case AppendBlobOperation::Truncate:
            // For this mode the offset carries the new size.
            return blob.Truncate(operation.Offset);
    }
    throw Error(Messages::OperationNotSupported);
}

void WriteSessionOverItemWriters::Execute(CloseBlobOperation operation) {
    if (operation.Commit) Find(blobs_, operation.Handle)->Close();
    blobs_.erase(operation.Handle);
    // Comes after the erase, so postponed work finds no blob open. With two blobs open, closing
    // the first runs nothing and closing the second runs it all.
    if (blobs_.empty()) RunPostponed();
}

void WriteSessionOverItemWriters::Execute(AddItemOperation operation) {
    const OpenedItem parent = GetItem(operation.ParentHandle);
    ChildItemData child{operation.Rank, std::move(operation.Uid), std::move(operation.Properties)};
    // An item that brings its blob is written at once, so its data does not pile up among the
    // postponed work. One without a blob may have to wait.
    if (operation.Blob) {
        child.Blob = {operation.Blob->Tag, std::move(operation.Blob->Data)};
        return parent.Writer->AddChild(child);
    }
    RunBetweenBlobs(
        parent, [writer = parent.Writer, child = std::move(child)] { writer->AddChild(child); });
}

void WriteSessionOverItemWriters::Execute(AddBlobOperation operation) {
    // The blob comes whole in one operation, so it never gets a handle or an entry in blobs_.
    GetItem(operation.ItemHandle).Writer->WriteBlob({operation.Tag, std::move(operation.Data)});
}

void WriteSessionOverItemWriters::RunBetweenBlobs(const OpenedItem& item,
                                                  std::function<void()> work) {
    // Runs the work now if no blob is open, or if neither the storage nor a synthetic backup asks
    // for a delay.
    if (blobs_.empty() || !(item.Storage.PostponeClosingWhileBlobsOpen || is_synthetic_))
        return work();
    postponed_.push_back(std::move(work));
    // At the 10,000th piece the queue is worked off despite the open blob, to bound memory. Not in
    // a synthetic backup, whose copies would open blobs beside it, so there the queue can grow
    // further.
    if (postponed_.size() == kMostPostponed && !is_synthetic_) RunPostponed();
}

void WriteSessionOverItemWriters::RunPostponed() {
    for (; !postponed_.empty(); postponed_.pop_front()) {  // an item that is dropped goes here
        canceller_->ThrowIfCanceled();
        // Work that throws stays at the front, and Release drops it with the rest.
        postponed_.front()();
    }
}

void WriteSessionOverItemWriters::AddReference(const OpenedItem& item, const ItemUid& uid) {
    // In backup 20, a reference to an item of time 20 is always written as such. One to time 10 is
    // copied if the session is synthetic, or if the storage shares blobs and the copier finds
    // backup 10 stored differently.
    const bool is_own = uid.BackupTime == item.BackupTime;  // and can't be read yet
    const bool misleads = !is_own && item.Storage.SharesBlobs && item.Copier &&
                          !item.Copier->IsStoredAlike(uid.BackupTime);
    if (is_own || (!is_synthetic_ && !misleads)) return item.Writer->AddChildReference(uid);
    // A copy has to read the earlier backup, so without that ability the reference fails instead
    // of being written wrongly.
    if (!can_copy_)
        throw Error(Messages::ItemNotResolved, uid.FullPath)
            .AddReason(Error(Messages::NoSyntheticBackupOnTape));
    BackupTimeOverridingItemWriter target(item.Writer, 0, item.BackupTime);
    // The copier can't be null here: a synthetic session always makes one, and misleads is true
    // only with one. The canceller lets Close(false) break off a long copy.
    DeepCloneItems(resolver_->Resolve(uid, item.BackupTime), target, *item.Copier, *canceller_);
}

}  // namespace

std::shared_ptr<WriteSession> CreateWriteSessionOverItemWriters(
    const std::vector<ItemStorage>& storages, std::shared_ptr<Canceller> canceller,
    std::shared_ptr<LinkResolver> resolver, const ArchiveOpenParameters& parameters,
    bool can_copy) {
    // The worker runs from the constructor on, and ends in Close or, without it, in the
    // destructor.
    return std::make_shared<WriteSessionOverItemWriters>(storages, std::move(canceller),
                                                         std::move(resolver), parameters, can_copy);
}

}  // namespace VizOdiziv
