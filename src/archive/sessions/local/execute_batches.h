#pragma once

#include "archive/items/item_storage.h"
#include "archive/items/open_parameters.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/sessions/write_batch.h"
#include "tasks/canceller.h"

namespace VizOdiziv {

// Carries out the batches of a client, in their order, on a thread of its own. Calls may come from
// several threads.
class WriteSession {
public:
    virtual void OpenStorageItem(const Common::String& storage_name, uint64_t item_handle,
                                 const StorageItemOptions& options) = 0;

    // Takes all that the batch holds. Waits while too many batches do. Throws what an earlier one
    // has failed with.
    virtual void PostBatch(const std::shared_ptr<WriteOperationsBatch>& batch) = 0;

    virtual void SetWriteSpeed(uint32_t speed) = 0;
    virtual void SetWriteSpeedPercent(uint32_t percent) = 0;

    // Ends the session, and refuses all that still comes. With a commit the batches that wait are
    // carried out first, and what any of them failed with is thrown. Without one they are dropped,
    // the canceller ends what is at work, and nothing is thrown. Afterwards no writer of a storage
    // is open.
    virtual void Close(bool commit) = 0;

    virtual ~WriteSession() = default;  // closes it without a commit
};

// Writes into those of the storages that have a writer. A reference is copied where a link would
// show blobs that are stored otherwise than those of the new backup; if it can't be, that is an
// error.
std::shared_ptr<WriteSession> CreateWriteSessionOverItemWriters(
    const std::vector<ItemStorage>& storages, std::shared_ptr<Canceller> canceller,
    std::shared_ptr<LinkResolver> resolver, const ArchiveOpenParameters& parameters, bool can_copy);

}  // namespace VizOdiziv
