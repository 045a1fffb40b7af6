#pragma once

#include <cstdint>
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

}  // namespace ArchiveApi
