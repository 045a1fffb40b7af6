#pragma once

#include <unordered_map>
#include <vector>

#include "archive/format/units/unit.h"

namespace ArchiveApi {

// Where the records of the items lie that a session has written, for links that lead to them.
class OutputLinkHelper {
public:
    // A record in the unit that is being filled. The first one of an item counts.
    void AddLink(uint64_t id, uint32_t offset_in_unit);
    void CloseLinkageBlock(uint64_t unit_offset);  // that unit lies here

    // Invalid for an item that was not written. In the unit that is being filled, the offset of the
    // unit is kNoOffset.
    UnitPosition GetItemPosition(uint64_t id) const;

private:
    std::unordered_map<uint64_t, UnitPosition> positions_;
    std::vector<uint64_t> open_block_;  // the items in the unit that is being filled
};

}  // namespace ArchiveApi
