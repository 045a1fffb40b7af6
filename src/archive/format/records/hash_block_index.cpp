/*
 * Finds blocks by digest in two maps. Add puts a block under way with its mark; SettleWritten
 * moves those whose marks resolve to the written ones, as plain places, from which Find makes a
 * mark again.
 */
#include "archive/format/records/hash_block_index.h"

#include "archive/format/units/input_streams.h"

namespace ArchiveApi {

std::optional<HashBlockIndex::Entry> HashBlockIndex::Find(const Md5Digest& digest) const {
    if (const auto entry = under_way_.find(digest); entry != under_way_.end()) return entry->second;
    const auto found = written_.find(digest);
    if (found == written_.end()) return {};
    const Place& place = found->second;
    return Entry{MakeInputMark({place.unit_offset, place.offset_in_unit}, place.unit_size),
                 place.number};
}

void HashBlockIndex::Add(const Md5Digest& digest, std::shared_ptr<Mark> mark, bool follows) {
    // About twice as many as can wait to be written.
    constexpr size_t kMostUnderWay = 8192;
    // Numbers differ by one only for blocks that follow each other: after 5 comes 6, or else 7. It
    // rises for blocks that are not kept too, so that a gap remains where they were.
    last_number_ += follows ? 1 : 2;
    if (!mark || written_.contains(digest)) return;
    // The first block with a digest stays; a later one does not replace it.
    under_way_.try_emplace(digest, std::move(mark), last_number_);
    if (under_way_.size() >= kMostUnderWay) SettleWritten();
}

void HashBlockIndex::SettleWritten() {
    std::erase_if(under_way_, [this](const auto& block) {
        const auto& [mark, number] = block.second;
        if (!mark->Resolve()) return false;
        written_.emplace(block.first, Place{mark->GetUnitOffset(), number, mark->GetOffsetInUnit(),
                                            mark->GetUnitSize()});
        return true;
    });
}

}  // namespace ArchiveApi
