#pragma once

#include "archive/sessions/write_batch.h"
#include "core/common/error.h"

namespace VizOdiziv {

// A bridge that sends batches elsewhere. It prepares each, in their order, while earlier ones are
// still on their way.
class PrefetchingWriteOperationsBatchSender {
public:
    virtual uint64_t PrefetchBatch(
        const std::shared_ptr<WriteOperationsBatch>& batch) = 0;  // may wait
    virtual void SendBatch(uint64_t prefetched) = 0;

    // Ends every wait, and refuses the batches that still come. On any thread; waits for nothing.
    virtual void Terminate(const Common::Error& error) = 0;

    virtual ~PrefetchingWriteOperationsBatchSender() = default;
};

}  // namespace VizOdiziv
