#pragma once

#include "archive/items/item_writer.h"
#include "archive/items/query/item_query.h"

namespace VizOdiziv {

namespace Concurrency::DataProcessing {
struct Environment;
}
struct ArchiveOpenParameters;

// Walks the results of a selection once, forward; a new reader stands on the first one already.
// Past the last one everything but IsValid and Cancel throws.
class ItemsReader {
public:
    virtual ItemUid GetUid() = 0;  // with the path on which the query came to the item
    virtual uint32_t GetRank() = 0;
    virtual std::unique_ptr<DataReader> GetDataReader() = 0;  // outlives the items reader
    virtual bool IsValid() = 0;
    virtual void MoveNext() = 0;
    virtual void Cancel() = 0;  // on any thread
    virtual ~ItemsReader() = default;
};

// An open archive, as its clients use it. What isn't closed is rolled back; only deletions stand.
//
// The session belongs to one thread; only Cancel may come from any, at any time. Its item writers
// take calls from several threads at once, as for the files of one folder; the Close and the
// destruction of each come after its other calls have returned. A blob's stream belongs to one
// thread.
//
// Whoever has a stream open waits for nothing else until it is closed: he hands over no other blob,
// and waits for no other thread and no memory of GetPipeline. All others may be waiting for him.
//
// An error of the writing comes with any later call, on any thread, at the latest with the
// session's Close. An item or a blob that is dropped without its Close is left out, and the rest is
// committed: so when a thread fails, drop the session.
class ArchiveSession {
public:
    virtual std::unique_ptr<ItemsReader> SelectItems(const ItemSelection& selection) = 0;

    // The root of a storage, below which a backup is created.
    virtual std::unique_ptr<ItemWriter> CreateItemWriter(const Common::String& storage_name,
                                                         const StorageItemOptions& options) = 0;

    // As ArchiveSessionBridge has them.
    virtual BackupTimes GetDeletableVersions(const BackupTimes& backups) = 0;
    virtual void DeleteItems(const BackupTimes& backups) = 0;
    virtual bool CheckItems(const BackupTimes& backups) = 0;
    virtual bool Check() = 0;
    virtual bool ReplicateItems(const std::vector<ItemUid>& items) = 0;

    // Another agent may heed these. On archives that this process opens they have no effect: there
    // the limit is that of the write options.
    virtual void SetWriteSpeed(uint32_t speed) = 0;
    virtual void SetWriteSpeedPercent(uint32_t percent) = 0;

    virtual void Cancel() = 0;
    virtual void Close() = 0;  // commits

    virtual const ArchiveOpenParameters& GetOptions() = 0;

    // Workers and memory for those who prepare what is written. A task that throws makes Close
    // fail.
    virtual Concurrency::DataProcessing::Environment& GetPipeline() = 0;

    virtual std::shared_ptr<void> GetStorageExtension() = 0;

    virtual ~ArchiveSession() = default;
};

}  // namespace VizOdiziv
