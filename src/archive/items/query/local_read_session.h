#pragma once

#include "archive/items/handle_generator.h"
#include "archive/items/query/items_view.h"
#include "archive/items/query/read_session.h"
#include "tasks/disposable.h"

namespace VizOdiziv {

// Reads the archive that this process has open. Any thread may use it; views and streams work
// beside one another. One thread at a time reads a blob.
class LocalReadSession final : public ReadSession {
public:
    LocalReadSession(BatchQueryProcessorFactory create_processor,
                     std::shared_ptr<Canceller> canceller,
                     std::shared_ptr<HandleGenerator> handles);

    uint64_t OpenView(const ItemSelection& selection) override;
    std::vector<ItemData> ReadNextFrame(uint64_t view, uint32_t count) override;
    void CancelView(uint64_t view) override;
    void CloseView(uint64_t view) override;
    uint64_t OpenBlob(uint64_t view, uint64_t item_id, uint8_t tag) override;
    std::unique_ptr<Buffer> ReadNextBlock(uint64_t blob, uint64_t size) override;
    std::unique_ptr<Buffer> ReadBlock(uint64_t blob, uint64_t offset, uint64_t size,
                                      bool sequential) override;
    void CloseBlob(uint64_t blob) override;

    // Closes all that is open. Calls that are running end by themselves, all others throw "The
    // object is invalid.".
    void Dispose();

private:
    template <class Object>
    using Table = std::map<uint64_t, std::shared_ptr<Object>>;

    template <class Object>
    std::shared_ptr<Object> Find(const Table<Object>& table, uint64_t handle,
                                 Common::Here here = {});
    template <class Object>
    uint64_t Add(Table<Object>& table, std::shared_ptr<Object> object);
    template <class Object>
    void Remove(Table<Object>& table, uint64_t handle);

    const std::shared_ptr<Canceller> canceller_;
    const std::shared_ptr<HandleGenerator> handles_;

    Disposable validity_;
    std::mutex mutex_;  // never held while a view or a stream works, or ends
    BatchQueryProcessorFactory create_processor_;
    Table<ItemsView> views_;
    Table<RandomAccessInputStream> blobs_;
};

}  // namespace VizOdiziv
