/*
 * While a unit is being filled, its items have only their offset within it; closing the unit gives
 * its place in the file to all that were noted since the last close.
 */
#include "archive/format/writing/item_positions.h"

namespace ArchiveApi {

void OutputLinkHelper::AddLink(uint64_t id, uint32_t offset_in_unit) {
    if (positions_.try_emplace(id, UnitPosition{kNoOffset, offset_in_unit}).second)
        open_block_.push_back(id);
}

void OutputLinkHelper::CloseLinkageBlock(uint64_t unit_offset) {
    for (const uint64_t id : open_block_) positions_.at(id).unit_offset = unit_offset;
    open_block_.clear();
}

UnitPosition OutputLinkHelper::GetItemPosition(uint64_t id) const {
    const auto found = positions_.find(id);
    return found == positions_.end() ? UnitPosition() : found->second;
}

}  // namespace ArchiveApi
