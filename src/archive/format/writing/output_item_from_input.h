#pragma once

#include "archive/format/writing/output_item.h"

namespace ArchiveApi {

// An item of the input whose record is written again, over the same data: because its session never
// ended, or under a new id because the metadata is consolidated. It can't be changed.
class OutputItemFromInput final : public OutputItem {
public:
    using OutputItem::OutputItem;

    // Takes the item with this id from the input, where its parent may have another id than here.
    // Throws LibraryInternalError when it isn't there.
    void PreloadFromItem(uint64_t input_parent_id);
    void SetItemId(uint64_t id) { id_ = id; }

    const std::vector<ResidentAttribute>& GetResidentAttributes() override;
    const std::vector<NonresidentAttribute>& GetNonresidentAttributes() override;
    std::shared_ptr<Mark> GetHashMark() override;
    uint32_t GetHashRawSize() override;
};

}  // namespace ArchiveApi
