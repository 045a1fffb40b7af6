#pragma once

#include <functional>
#include <unordered_map>

#include "archive/format/records/attribute_records.h"

// What a new session takes over from those before it. OutputArchive has the most of it.
namespace ArchiveApi {

class InputArchive;
class InputItem;

// The slices that a copied one stands for: it and the deleted ones right before it, of which later
// ones may still need some items.
struct Bounds {
    bool IsSet() const { return first_slice != slice; }

    uint64_t first_slice = ITEM_ID_MAX, slice = ITEM_ID_MAX, next_slice = ITEM_ID_MAX;
    std::unordered_map<uint64_t, uint64_t> new_ids;  // of items that were copied, by the old ones
};

// Calls `visit` for each item but the root, also for deleted ones, and after that for those below
// it. Throws 0x1703EE for an item that is listed below itself.
void VisitItems(InputArchive& input,
                const std::function<void(InputItem& item, InputItem& parent)>& visit);

}  // namespace ArchiveApi
