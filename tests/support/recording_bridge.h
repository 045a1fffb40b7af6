#pragma once

#include <functional>

#include "archive/items/query/local_read_session.h"
#include "archive/sessions/session_bridge.h"
#include "support/item_tree.h"

namespace VizOdiziv {

// The serving side of a session: it reads an item tree, and of all else only takes note.
//
//     const auto bridge = std::make_shared<RecordingBridge>(tree);
//     const auto items = CreateSimpleItemsReader(bridge, selection, 100);
//     EXPECT_THAT(bridge->TakeCalls(), ElementsAre("OpenView", "ReadNextFrame 1 100"));
class RecordingBridge : public ArchiveSessionBridge {
public:
    explicit RecordingBridge(const std::shared_ptr<ItemTree>& tree = nullptr);

    // Hears of every call, on the thread that makes it and before it is answered: its name and its
    // arguments, as far as they are numbers, texts or backups. It may wait, or throw what the call
    // is to throw. Set it while nobody calls.
    std::function<void(const std::string& call)> OnCall;

    // The calls and the batches since it was last asked.
    std::vector<std::string> TakeCalls();
    std::vector<std::shared_ptr<WriteOperationsBatch>> TakeBatches();

    uint64_t OpenView(const ItemSelection& selection) override;
    std::vector<ItemData> ReadNextFrame(uint64_t view, uint32_t count) override;
    void CancelView(uint64_t view) override;
    void CloseView(uint64_t view) override;
    uint64_t OpenBlob(uint64_t view, uint64_t item_id, uint8_t tag) override;
    std::unique_ptr<Buffer> ReadNextBlock(uint64_t blob, uint64_t size) override;
    std::unique_ptr<Buffer> ReadBlock(uint64_t blob, uint64_t offset, uint64_t size,
                                      bool sequential) override;
    void CloseBlob(uint64_t blob) override;

    void Open(const Common::String& archive_name, uint32_t mode,
              const ArchiveOpenParameters& parameters) override;
    void Cancel() override;
    void Close(bool commit) override;
    void OpenStorageItem(const Common::String& storage_name, uint64_t item_handle,
                         const StorageItemOptions& options) override;
    void PostBatch(const std::shared_ptr<WriteOperationsBatch>& batch) override;
    void DeleteRoots(int64_t first, int64_t last) override;
    BackupTimes GetDeletableVersions(const BackupTimes& backups) override;  // the same
    void DeleteItems(const BackupTimes& backups) override;
    bool CheckItems(const BackupTimes& backups) override;
    bool Check() override;
    bool ReplicateItems(const std::vector<ItemUid>& items) override;
    void SetWriteSpeed(uint32_t speed) override;
    void SetWriteSpeedPercent(uint32_t percent) override;
    std::shared_ptr<void> GetStorageExtension() override;

private:
    template <class... Arguments>
    void Record(std::string call, const Arguments&... arguments);

    const std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();
    const std::shared_ptr<ItemByUidFinder> finder_ = std::make_shared<ItemByUidFinder>();
    std::shared_ptr<ItemReader> root_;
    std::unique_ptr<LocalReadSession> session_;

    std::mutex mutex_;
    std::vector<std::string> calls_;
    std::vector<std::shared_ptr<WriteOperationsBatch>> batches_;
};

// Calls the function with each operation of the batches, in their order.
template <class Function>
void ForEachOperation(const std::vector<std::shared_ptr<WriteOperationsBatch>>& batches,
                      const Function& function) {
    for (const auto& batch : batches) {
        const auto lists =
            std::tie(batch->CreateItems, batch->UpdateItems, batch->CloseItems, batch->CreateBlobs,
                     batch->AppendBlobs, batch->CloseBlobs, batch->AddItems, batch->AddBlobs);
        size_t next[std::tuple_size_v<decltype(lists)>] = {};
        const auto call = [&]<size_t... kinds>(size_t kind, std::index_sequence<kinds...>) {
            ((kind == kinds ? function(std::get<kinds>(lists).at(next[kinds]++)) : void()), ...);
        };
        for (const WriteOperationKind kind : batch->Kinds)
            call(size_t(kind), std::make_index_sequence<std::size(next)>());
    }
}

}  // namespace VizOdiziv
