/*
 * Gathers the digests of an attribute part by part and, when a mark is first asked for, walks
 * through the data of the parts to find their blocks. The marks are laid out once for the blocks
 * known then, so the parts have to be added before the first GetMark.
 */
#include "archive/format/records/attribute_hash.h"

#include "archive/format/units/input_streams.h"

namespace ArchiveApi {

void NonresidentAttributeHash::AddPart(const HashDataInfo& blocks, UnitPosition begin,
                                       uint32_t size) {
    // The count has to be taken before Append: with 3 blocks there already, this part begins at
    // block 3.
    parts_.push_back({GetCount(), begin, size});
    Append(blocks);
}

std::shared_ptr<Mark> NonresidentAttributeHash::GetMark(InputStreamManager& data, uint32_t block) {
    if (block >= GetCount()) throw Common::Error(Messages::InvalidApiUsage);
    if (marks_.empty()) {
        marks_.resize(GetCount());
        for (size_t i = 0; i != parts_.size(); ++i)
            FindBlocks(data, parts_[i],
                       i + 1 == parts_.size() ? GetCount() : parts_[i + 1].first_block);
    }
    return marks_[block];
}

void NonresidentAttributeHash::FindBlocks(InputStreamManager& data, const Part& part,
                                          uint32_t end_block) try {
    SequenceInputStream stream(data, MakeDefaultPositionProducer(data, part.begin), part.size);
    for (uint32_t block = part.first_block; block != end_block; ++block) {
        const uint32_t size = GetSize(block);
        const UnitPosition first = stream.GetPosition();
        // Stops on the last byte, not behind it, as the position after it may belong to another
        // unit.
        if (size == 0 || stream.Skip(size - 1) != size - 1) return;
        const uint64_t last_unit = stream.GetPosition().unit_offset;
        if (stream.Skip(1) != 1) return;

        const uint64_t unit_size = data.GetUnitSize(last_unit);
        // For example, a block that begins in the unit at 1000 and ends in one at 5000 with 300
        // bytes spans 4300.
        const uint64_t span = last_unit - first.unit_offset + unit_size;
        if (unit_size == 0 || span >= UINT32_MAX) return;
        marks_[block] = MakeInputMark(first, span);
    }
} catch (const Common::Error&) {
    // The data is damaged here. What lies before it can be used.
}

}  // namespace ArchiveApi
