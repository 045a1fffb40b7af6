#pragma once

#include <memory>
#include <optional>
#include <unordered_map>

#include "archive/format/reading/input_archive.h"
#include "archive/format/units/hash_data.h"
#include "archive/format/units/marks.h"

namespace ArchiveApi {

class KeptItems;

// Where blocks are stored, by their digests. Equal digests count as equal blocks: the bytes aren't
// compared. ArchiveOptions tells their size. NonresidentWriter asks it before it stores a block.
// Large archives have many millions of them, so there is no mark for a block that has reached the
// file.
class HashBlockIndex {
public:
    struct Entry {
        std::shared_ptr<Mark> mark;
        uint64_t number;  // one more than that of the block right before it in the file
    };
    std::optional<Entry> Find(const Md5Digest& digest) const;

    // Unless it is known. `follows`: the last one that was added. Without a mark, a block only has
    // its number.
    void Add(const Md5Digest& digest, std::shared_ptr<Mark> mark, bool follows);

private:
    struct Place {
        uint64_t unit_offset, number;
        uint32_t offset_in_unit, unit_size;
    };

    void SettleWritten();

    std::unordered_map<Md5Digest, Place, DigestHash> written_;
    std::unordered_map<Md5Digest, Entry, DigestHash> under_way_;
    uint64_t last_number_ = 0;
};

// Finds the blocks with digests that new items may use again, those of the attributes 2 and 4. What
// can't be read is left out.
std::unique_ptr<HashBlockIndex> IndexHashBlocks(InputArchive& input, KeptItems& kept_items);

}  // namespace ArchiveApi
