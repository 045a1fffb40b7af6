/*
 * Remembers where each block lies, in two maps: blocks still waiting for their position keep their
 * mark, and settled ones only a compact place. A digest moves from the first to the second and is
 * never in both. Nothing is locked here, so threads that share an index have to take turns.
 */
#include "archive/items/hash_block_index.h"

#include "archive/format/input_streams.h"

namespace ArchiveApi {

std::shared_ptr<Mark> HashBlockIndex::Find(const Md5Digest& digest) const {
    if (const auto mark = under_way_.find(digest); mark != under_way_.end()) return mark->second;
    const auto found = written_.find(digest);
    if (found == written_.end()) return nullptr;
    const Place& place = found->second;
    // Builds a new mark on each call, as none is kept for a settled block.
    return MakeInputMark({place.unit_offset, place.offset_in_unit}, place.unit_size);
}

void HashBlockIndex::Add(const Md5Digest& digest, std::shared_ptr<Mark> mark) {
    // About twice as many as can wait to be written.
    constexpr size_t kMostUnderWay = 8192;
    if (written_.contains(digest)) return;
    // Does nothing when the digest is already waiting, so the first mark for a block wins.
    under_way_.emplace(digest, std::move(mark));
    if (under_way_.size() >= kMostUnderWay) SettleWritten();
}

void HashBlockIndex::SettleWritten() {
    std::erase_if(under_way_, [this](const auto& block) {
        Mark& mark = *block.second;
        // A mark that can't be resolved yet stays for a later pass. The position is read only
        // after this succeeds.
        if (!mark.Resolve()) return false;
        written_.emplace(block.first,
                         Place{mark.GetUnitOffset(), mark.GetOffsetInUnit(), mark.GetUnitSize()});
        return true;
    });
}

}  // namespace ArchiveApi
