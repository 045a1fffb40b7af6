#pragma once

#include <bitset>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "archive/format/records/attribute_records.h"

namespace ArchiveApi {

class ItemIdEnumerator {
public:
    explicit ItemIdEnumerator(std::vector<uint64_t> ids) : ids_(std::move(ids)) {}
    uint64_t Next() { return next_ < ids_.size() ? ids_[next_++] : ITEM_ID_MAX; }

private:
    std::vector<uint64_t> ids_;
    size_t next_ = 0;
};

// Many ids, most of which follow each other: each takes a bit.
class ItemIdSet {
public:
    bool Insert(uint64_t id) {  // false: it is there already
        auto bit = blocks_[id / kBlockSize][id % kBlockSize];
        return !bit && (bit = true);
    }
    bool Contains(uint64_t id) const {
        const auto block = blocks_.find(id / kBlockSize);
        return block != blocks_.end() && block->second[id % kBlockSize];
    }

private:
    static constexpr size_t kBlockSize = 512;
    std::unordered_map<uint64_t, std::bitset<kBlockSize>> blocks_;
};

}  // namespace ArchiveApi
