#include "archive/format/reading/metadata_units.h"

namespace ArchiveApi {

MetadataStreamProducer::MetadataStreamProducer(InputStreamManager& manager, MetadataEnd& end)
    : manager_(manager), end_(end), cursor_(manager.GetDataStartPosition()) {
    end_ = {.offset = manager.GetFileEnd()};
}

UnitPosition MetadataStreamProducer::GetNextPosition() {
    while (units_.size() < 2 && FindMore()) continue;
    if (units_.empty()) return {};
    const Unit unit = units_.front();
    units_.pop_front();
    gap_ = unit.gap;
    return {unit.offset, 0};
}

// False at the end.
bool MetadataStreamProducer::FindMore() {
    if (cursor_ == kNoOffset) return false;
    const uint64_t gap_start = cursor_;
    UnitState state = UNIT_NONE;
    uint64_t size = 0;
    while (cursor_ < end_.offset) {
        state = manager_.GetUnitState(cursor_, CHECK_END, &size);
        if (state != UNIT_NONE) break;
        cursor_ = RoundUp(cursor_ + 1, manager_.GetPaddingSize());
    }
    Unit unit{cursor_, cursor_ - gap_start};
    if (unit.gap > kMostFiller && FindLostUnit(gap_start, cursor_)) unit.gap = 0;
    if (state == UNIT_NONE) {
        FinishEnd();
        return false;
    }

    cursor_ = RoundUp(unit.offset + size, manager_.GetPaddingSize());
    if (state != UNIT_VALID) {
        endless_.push_back(unit);
    } else if (manager_.GetBlockTypeAt(unit.offset) == BLOCK_TYPE_REVERT) {
        Revert();
    } else {
        // Those that unpack whole count, and the others are damaged.
        units_.insert(units_.end(), endless_.begin(), endless_.end());
        endless_.clear();
        units_.push_back(unit);
        is_reverted_ = false;
    }
    return true;
}

// Its end word may be all that tells of a unit. What was to void others may be lost as well, and
// they do not come back.
bool MetadataStreamProducer::FindLostUnit(uint64_t start, uint64_t end) {
    // In encrypted files, the first block of a chain may stand between it and the next unit.
    for (const uint64_t unit_end : {end, end - kCipherBlock}) {
        const uint64_t offset = manager_.FindUnitByEnd(unit_end);
        if (offset < start || offset >= unit_end) continue;
        // With others behind it, a unit without an end was not left by a crash.
        if (endless_.empty() && manager_.HasLostPage(offset, unit_end)) continue;
        endless_.clear();
        units_.push_back({offset, 0});
        return true;
    }
    return false;
}

void MetadataStreamProducer::Revert() {
    if (!endless_.empty()) return endless_.clear();
    if (!std::exchange(is_reverted_, true) && !units_.empty() && !IsDamaged(units_.back()))
        units_.pop_back();
}

void MetadataStreamProducer::FinishEnd() {
    end_.offset = std::exchange(cursor_, kNoOffset);
    // Older agents go on behind a damaged unit only if it is voided.
    if (!units_.empty() && manager_.GetUnitSize(units_.back().offset) != 0 &&
        !manager_.VerifyUnit(units_.back().offset, CHECK_ALL)) {
        ++end_.revert_count;
        if (!IsDamaged(units_.back())) units_.pop_back();
    }
    // Whole or not: what nobody has seen so far must not come back once the file is longer.
    if (!endless_.empty()) ++end_.revert_count;
    endless_.clear();
}

// A crash would have taken the end, or a page.
bool MetadataStreamProducer::IsDamaged(const Unit& unit) {
    return manager_.VerifyUnit(unit.offset, CHECK_END) &&
           !manager_.VerifyUnit(unit.offset, CHECK_ALL) &&
           !manager_.HasLostPage(unit.offset, unit.offset + manager_.GetUnitSize(unit.offset));
}

}  // namespace ArchiveApi
