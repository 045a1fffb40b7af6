/*
 * Notes calls to the bridge as lines of text that a test can take and compare. Calls that read
 * views and blobs are then passed to a LocalReadSession over the given tree, so they get real
 * answers. Those that write, delete or check change no storage: they are noted and, where a result
 * is due, get a fixed one. Posted batches are kept as well, and one mutex guards both lists.
 */
#include "support/recording_bridge.h"

namespace VizOdiziv {

namespace {

// Times 5 and 7 become "5,7", one argument in the noted call; no times give an empty string.
std::string ListTimes(const BackupTimes& backups) {
    std::string list;
    for (const int64_t time : backups) list += (list.empty() ? "" : ",") + std::to_string(time);
    return list;
}

}  // namespace

RecordingBridge::RecordingBridge(const std::shared_ptr<ItemTree>& tree) {
    const auto resolver = std::make_shared<LinkResolver>(finder_);
    // Opening the root needs the resolver, and the resolver needs the root, so it is created first
    // and told the root afterwards. Without a tree it is given none.
    if (tree) resolver->SetRoot(root_ = tree->OpenRoot(resolver));
    session_ = std::make_unique<LocalReadSession>(
        CreateMultiStorageQueryProcessorFactory({}, resolver, finder_), canceller_,
        std::make_shared<HandleGenerator>());
}

// Joins the name and the arguments with spaces: ReadNextFrame(3, 10) is noted as "ReadNextFrame 3
// 10".
template <class... Arguments>
void RecordingBridge::Record(std::string call, const Arguments&... arguments) {
    ((call += ' ' + Common::ToString(arguments)), ...);
    {
        const std::lock_guard guard(mutex_);
        calls_.push_back(call);
    }
    // Runs after the lock is released, so the callback may itself call TakeCalls, and it finds
    // this call there already. If it throws, the call stays noted but the method that called
    // Record goes no further, so nothing reaches the session.
    if (OnCall) OnCall(call);
}

std::vector<std::string> RecordingBridge::TakeCalls() {
    const std::lock_guard guard(mutex_);
    // Leaves the list empty, so each take gives only what came since the last one.
    return std::exchange(calls_, {});
}

std::vector<std::shared_ptr<WriteOperationsBatch>> RecordingBridge::TakeBatches() {
    const std::lock_guard guard(mutex_);
    return std::exchange(batches_, {});
}

uint64_t RecordingBridge::OpenView(const ItemSelection& selection) {
    Record("OpenView");
    return session_->OpenView(selection);
}

std::vector<ItemData> RecordingBridge::ReadNextFrame(uint64_t view, uint32_t count) {
    Record("ReadNextFrame", view, count);
    return session_->ReadNextFrame(view, count);
}

void RecordingBridge::CancelView(uint64_t view) {
    Record("CancelView", view);
    session_->CancelView(view);
}

void RecordingBridge::CloseView(uint64_t view) {
    Record("CloseView", view);
    session_->CloseView(view);
}

uint64_t RecordingBridge::OpenBlob(uint64_t view, uint64_t item_id, uint8_t tag) {
    Record("OpenBlob", view, item_id, tag);
    return session_->OpenBlob(view, item_id, tag);
}

std::unique_ptr<Buffer> RecordingBridge::ReadNextBlock(uint64_t blob, uint64_t size) {
    Record("ReadNextBlock", blob, size);
    return session_->ReadNextBlock(blob, size);
}

std::unique_ptr<Buffer> RecordingBridge::ReadBlock(uint64_t blob, uint64_t offset, uint64_t size,
                                                   bool sequential) {
    Record("ReadBlock", blob, offset, size, sequential);
    return session_->ReadBlock(blob, offset, size, sequential);
}

void RecordingBridge::CloseBlob(uint64_t blob) {
    Record("CloseBlob", blob);
    session_->CloseBlob(blob);
}

// Only notes the call. The read session exists since the constructor and doesn't depend on it. The
// parameters are left out of the note.
void RecordingBridge::Open(const Common::String& archive_name, uint32_t mode,
                           const ArchiveOpenParameters&) {
    Record("Open", archive_name, mode);
}

void RecordingBridge::Cancel() {
    Record("Cancel");
    // The session was constructed with this same canceller, which is how the call gets through to
    // reads.
    canceller_->Cancel();
}

void RecordingBridge::Close(bool commit) { Record("Close", commit); }

void RecordingBridge::OpenStorageItem(const Common::String& storage_name, uint64_t item_handle,
                                      const StorageItemOptions&) {
    Record("OpenStorageItem", storage_name, item_handle);
}

void RecordingBridge::PostBatch(const std::shared_ptr<WriteOperationsBatch>& batch) {
    Record("PostBatch");
    // Record locks the same mutex, so it must be done before this lock is taken. The batch is
    // therefore listed a moment after its call, and not at all if OnCall throws. The list shares
    // the batch with its sender rather than copying it.
    const std::lock_guard guard(mutex_);
    batches_.push_back(batch);
}

void RecordingBridge::DeleteRoots(int64_t first, int64_t last) {
    Record("DeleteRoots", first, last);
}

// Declares all the given backups deletable, whatever they are.
BackupTimes RecordingBridge::GetDeletableVersions(const BackupTimes& backups) {
    Record("GetDeletableVersions", ListTimes(backups));
    return backups;
}

void RecordingBridge::DeleteItems(const BackupTimes& backups) {
    Record("DeleteItems", ListTimes(backups));
}

bool RecordingBridge::CheckItems(const BackupTimes& backups) {
    Record("CheckItems", ListTimes(backups));
    return true;
}

bool RecordingBridge::Check() {
    Record("Check");
    return true;
}

// The items themselves don't appear in the note, only that the call was made.
bool RecordingBridge::ReplicateItems(const std::vector<ItemUid>&) {
    Record("ReplicateItems");
    return true;
}

void RecordingBridge::SetWriteSpeed(uint32_t speed) { Record("SetWriteSpeed", speed); }

void RecordingBridge::SetWriteSpeedPercent(uint32_t percent) {
    Record("SetWriteSpeedPercent", percent);
}

std::shared_ptr<void> RecordingBridge::GetStorageExtension() {
    Record("GetStorageExtension");
    return nullptr;
}

}  // namespace VizOdiziv
