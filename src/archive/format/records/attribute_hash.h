#pragma once

#include "archive/format/units/hash_data.h"
#include "archive/format/units/marks.h"
#include "archive/format/units/unit_reader.h"

namespace ArchiveApi {

// The digests of an attribute's blocks, and where the blocks lie.
class NonresidentAttributeHash : public HashDataInfo {
public:
    // The blocks of one part of the attribute, which begins here and has so many bytes.
    void AddPart(const HashDataInfo& blocks, UnitPosition begin, uint32_t size);

    // Where a block lies: a mark whose unit reaches to the end of the one with the block's last
    // byte. Null when some of it is damaged or gone. Throws InvalidApiUsage for no block of the
    // attribute. The first call finds all of them.
    std::shared_ptr<Mark> GetMark(InputStreamManager& data, uint32_t block);

private:
    struct Part {
        uint32_t first_block;
        UnitPosition begin;
        uint32_t size;
    };
    void FindBlocks(InputStreamManager& data, const Part& part, uint32_t end_block);

    std::vector<Part> parts_;
    std::vector<std::shared_ptr<Mark>> marks_;
};

}  // namespace ArchiveApi
