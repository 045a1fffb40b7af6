#pragma once

#include "archive/format/reading/item_table.h"
#include "archive/format/writing/output_item.h"

namespace ArchiveApi {

// An item of the input whose record is written again, over the same data: because its session never
// ended, or under a new id because the metadata is consolidated. It can't be changed.
class OutputItemFromInput final : public OutputItem {
public:
    OutputItemFromInput(OutputArchive& archive, uint64_t id, uint64_t parent_id, StoredItem item)
        : OutputItem(archive, id, parent_id), item_(std::move(item)) {}

    const StoredItem* GetStoredItem() const override { return &item_; }

private:
    const StoredItem item_;
};

}  // namespace ArchiveApi
