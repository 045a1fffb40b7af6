#pragma once

#include "archive/sessions/archive_session.h"
#include "io/data_enumerator.h"

namespace VizOdiziv {

struct ArchiveItem {
    ItemUid Uid;
    uint32_t Rank = 0;
    std::shared_ptr<VizOdiziv::DataReader> DataReader;  // works on without the items reader
};

// The item of that type at the path, in the backup of that time, with the properties of one rank or
// of all. Without one: ItemNotFound.
ArchiveItem GetArchiveItem(ArchiveSession& session, const Common::String& path, uint32_t item_type,
                           int64_t backup_time, std::optional<uint32_t> rank = {});

// The results of a selection, of which each stays as it is when the reader moves on.
class ItemEnumeratorOverItemsReader final : public DataEnumerator<ArchiveItem> {
public:
    explicit ItemEnumeratorOverItemsReader(std::unique_ptr<ItemsReader> reader)
        : reader_(std::move(reader)) {}

    bool IsValid() const override { return reader_->IsValid(); }
    ArchiveItem GetValue() override {
        return {reader_->GetUid(), reader_->GetRank(), reader_->GetDataReader()};
    }
    void MoveNext() override { reader_->MoveNext(); }

private:
    const std::unique_ptr<ItemsReader> reader_;
};

// All items of that type that a query visits from the path on.
std::unique_ptr<ItemsReader> SelectArchiveItems(ArchiveSession& session, const Common::String& path,
                                                uint32_t item_type, int64_t backup_time,
                                                TraversalKind traversal,
                                                std::optional<uint32_t> rank = {});

std::optional<ArchiveItem> FindArchiveItem(ArchiveSession& session, const Common::String& path,
                                           uint32_t item_type, int64_t backup_time,
                                           std::optional<uint32_t> rank = {});

}  // namespace VizOdiziv
