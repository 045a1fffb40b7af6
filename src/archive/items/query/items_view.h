#pragma once

#include <mutex>

#include "archive/items/query/query_processor.h"
#include "archive/items/query/query_result.h"

namespace VizOdiziv {

// The results of a selection, given out in frames. Any thread may use it: frames are read one after
// the other, and Cancel waits for none.
class ItemsView {
public:
    // Starts the queries. They end too when the session is cancelled.
    ItemsView(const BatchQueryProcessorFactory& create_processor, const ItemSelection& selection,
              const std::weak_ptr<Canceller>& session);

    // The next results, at most `count`; none is the end. An error comes once the results before it
    // have been given, and then with every frame: no result is left out unnoticed.
    std::vector<ItemData> ReadNextFrame(uint32_t count);

    // A blob of an item that the view has given.
    std::shared_ptr<RandomAccessInputStream> OpenBlob(uint64_t item_id, uint8_t tag);

    void Cancel() { canceller_->Cancel(); }

private:
    void FindResult();
    void TakeResult(std::vector<ItemData>& frame);

    const std::optional<std::set<uint32_t>> ranks_;  // whose properties the results carry
    const bool keeps_readers_;                       // else only those of the last frame
    const std::shared_ptr<Canceller> canceller_;
    const std::shared_ptr<Canceller> session_link_;  // cancels it with the session

    std::mutex mutex_;
    std::unique_ptr<DataEnumerator<std::shared_ptr<ItemNodeEnumerator>>> queries_;
    uint64_t query_index_ = 0;
    uint64_t next_id_ = 0;
    Common::Error error_;

    // Those of the last items, up to next_id_; null for items without blobs.
    std::vector<std::shared_ptr<ItemReader>> readers_;
};

}  // namespace VizOdiziv
