#pragma once

#include "archive/items/query/read_session.h"
#include "archive/sessions/write_batch.h"
#include "core/common/error.h"

namespace VizOdiziv {

struct ArchiveOpenParameters;

// The serving side of an archive session, in this process or on another agent. A client makes one
// call at a time; only Cancel and CancelView may come meanwhile, and PostBatch, one at a time, from
// a worker.
class ArchiveSessionBridge : public ReadSession {
public:
    // Before anything else but Cancel, and once.
    virtual void Open(const Common::String& archive_name, uint32_t mode,
                      const ArchiveOpenParameters& parameters) = 0;

    virtual void Cancel() = 0;

    // Without a commit nothing that was written stays, and a PostBatch that waits ends.
    virtual void Close(bool commit) = 0;

    // Opens a storage's root for writing. The client chooses the handle.
    virtual void OpenStorageItem(const Common::String& storage_name, uint64_t item_handle,
                                 const StorageItemOptions& options) = 0;

    // The batches are carried out later, in this order. An error comes with a later call.
    virtual void PostBatch(const std::shared_ptr<WriteOperationsBatch>& batch) = 0;

    // Deletes all backups from the first time to the last, both included. What these three call
    // roots, versions and items are backups.
    virtual void DeleteRoots(int64_t first, int64_t last) = 0;

    // Those of the backups that can be deleted, since chains only go as a whole.
    virtual BackupTimes GetDeletableVersions(const BackupTimes& backups) = 0;

    virtual void DeleteItems(const BackupTimes& backups) = 0;

    // False: the archive can't do it. None of the storages here can.
    virtual bool CheckItems(const BackupTimes& backups) = 0;
    virtual bool Check() = 0;
    virtual bool ReplicateItems(const std::vector<ItemUid>& items) = 0;

    virtual void SetWriteSpeed(uint32_t speed) = 0;
    virtual void SetWriteSpeedPercent(uint32_t percent) = 0;

    // What the only storage of an archive has for those who know it; mostly null.
    virtual std::shared_ptr<void> GetStorageExtension() = 0;
};

// A bridge that sends batches elsewhere. It prepares each, in their order, while earlier ones are
// still on their way.
class PrefetchingWriteOperationsBatchSender {
public:
    // May wait.
    virtual uint64_t PrefetchBatch(const std::shared_ptr<WriteOperationsBatch>& batch) = 0;
    virtual void SendBatch(uint64_t prefetched) = 0;

    // Ends every wait, and refuses the batches that still come. On any thread; waits for nothing.
    virtual void Terminate(const Common::Error& error) = 0;

    virtual ~PrefetchingWriteOperationsBatchSender() = default;
};

}  // namespace VizOdiziv
