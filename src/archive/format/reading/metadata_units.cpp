#include "archive/format/reading/metadata_units.h"

#include <algorithm>

namespace ArchiveApi {

MetadataStreamProducer::MetadataStreamProducer(InputStreamManager& manager, MetadataEnd& end)
    : manager_(manager), end_(end), cursor_(manager.GetDataStartPosition()) {
    end_ = {.offset = manager.GetFileEnd()};
    current_ = FindNext();
}

std::optional<MetadataStreamProducer::Unit> MetadataStreamProducer::FindNext() {
    constexpr uint64_t kMostFiller = 32;    // encrypted files have it for their cipher blocks
    constexpr uint64_t kMostHeaders = 256;  // that began sessions, and did not reach the disk
    const uint32_t padding = manager_.GetPaddingSize();
    bool is_behind_damage = false;
    uint64_t gap = 0;
    while (cursor_ < end_.offset) {
        const uint64_t offset = cursor_;
        uint64_t size = 0;
        const UnitState state = manager_.GetUnitState(offset, CHECK_END, &size);
        if (state == UNIT_NONE || size == 0) {
            cursor_ = RoundUp(offset + 1, padding);
            gap += cursor_ - offset;
            continue;
        }
        end_.has_gap |= gap > kMostHeaders;
        cursor_ = RoundUp(offset + size, padding);
        const bool is_revert = manager_.GetBlockTypeAt(offset) == BLOCK_TYPE_REVERT;
        if (state == UNIT_VALID && !(is_behind_damage && is_revert)) {
            if (is_behind_damage) end_.tail = METADATA_BROKEN;
            return Unit{offset, is_revert, is_behind_damage || gap > kMostFiller};
        }
        is_behind_damage = state != UNIT_VALID;
        gap = 0;
    }
    end_.offset = cursor_;
    if (is_behind_damage) {
        end_.tail = std::max(end_.tail, METADATA_INCOMPLETE);
        ++end_.revert_count;
    }
    return {};
}

UnitPosition MetadataStreamProducer::GetNextPosition() {
    while (current_) {
        const Unit unit = *current_;
        is_behind_gap_ = unit.is_behind_gap;
        current_ = FindNext();
        if (unit.is_revert || (current_ && current_->is_revert)) continue;
        // Only of the last one the end may not have reached the disk.
        if (current_ || manager_.VerifyUnit(unit.offset, CHECK_ALL)) return {unit.offset, 0};
        end_.tail = std::max(end_.tail, METADATA_INCOMPLETE);
        ++end_.revert_count;
    }
    return {};
}

}  // namespace ArchiveApi
