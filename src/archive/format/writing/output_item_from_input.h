#pragma once

#include "archive/format/writing/output_item.h"

namespace ArchiveApi {

struct Bounds;

// An item of the input whose record is written again, over the same data: because its session never
// ended, or under a new id because the metadata is consolidated. It can't be changed.
class OutputItemFromInput final : public OutputItem {
public:
    using OutputItem::OutputItem;

    // Takes the item with this id from the input, where its parent may have another id than here.
    // Throws 0x1703E8 when it isn't there.
    void PreloadFromItem(uint64_t input_parent_id, bool copy_children);
    void SetItemId(uint64_t id) { id_ = id; }

    // ---- When slices were deleted: what later ones still need of them

    // Of a slice: it stands for the deleted ones right before it.
    void SetSliceBounds(Bounds& bounds);
    // Adds the children of the item's deleted versions that have no later version.
    void CollectCarriedChildren(const Bounds& bounds);
    // Of an item below a slice: links to copies under their new ids, then the same.
    void RelinkFromInput(const Bounds& bounds);

    const std::deque<ResidentAttribute>& GetResidentAttributes() override;
    const std::deque<NonresidentAttribute>& GetNonresidentAttributes() override;
    std::shared_ptr<Mark> GetHashMark() override;
    uint32_t GetHashRawSize() override;
};

}  // namespace ArchiveApi
