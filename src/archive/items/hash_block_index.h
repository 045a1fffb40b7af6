#pragma once

#include <unordered_map>

#include "archive/format/hash_data.h"
#include "archive/format/mark.h"

namespace ArchiveApi {

// Where blocks are stored, by their digests. Large archives have many millions of them, so there is
// no mark for a block that has reached the file.
class HashBlockIndex {
public:
    std::shared_ptr<Mark> Find(const Md5Digest& digest) const;      // null for an unknown one
    void Add(const Md5Digest& digest, std::shared_ptr<Mark> mark);  // unless it is known

private:
    struct Place {
        uint64_t unit_offset;
        uint32_t offset_in_unit, unit_size;
    };

    void SettleWritten();

    std::unordered_map<Md5Digest, Place, DigestHash> written_;
    std::unordered_map<Md5Digest, std::shared_ptr<Mark>, DigestHash> under_way_;
};

}  // namespace ArchiveApi
