#pragma once

#include <map>
#include <optional>
#include <set>

#include "archive/items/attribute_records.h"

// Nothing in an archive is deleted in place. A later session says which items no longer count, and
// of which attributes only the first parts do.
namespace ArchiveApi {

enum InvalidationState : uint32_t {
    ITEM_VALID = 0,
    ITEM_INVALIDATED = 1,
    ITEM_INVALIDATED_BEFORE_CHECKPOINT = 2,  // its space may be free already
};

class InvalidateItemsSupp {
public:
    virtual ~InvalidateItemsSupp() = default;
    virtual void InvalidateItem(uint64_t id) = 0;
    virtual InvalidationState IsItemInvalidated(uint64_t id) = 0;
    // The attribute is given by its index among the item's non-resident ones.
    virtual void SetAttributeCount(uint64_t id, uint32_t attribute, uint32_t parts) = 0;
    virtual std::optional<uint32_t> GetAttributeCount(uint64_t id, uint32_t attribute) = 0;
};

using PartialItems = std::map<uint64_t, std::map<uint32_t, uint32_t>>;

// What the session that is being written declares.
class OutputInvalidateSupp : public InvalidateItemsSupp {
public:
    void InvalidateItem(uint64_t id) override;
    InvalidationState IsItemInvalidated(uint64_t id) override;
    void SetAttributeCount(uint64_t id, uint32_t attribute, uint32_t parts) override;
    std::optional<uint32_t> GetAttributeCount(uint64_t id, uint32_t attribute) override;

    bool HasChanges() const { return changed_; }  // also after they were taken
    std::set<uint64_t> TakeInvalidatedItems() { return std::exchange(items_, {}); }
    PartialItems TakePartialItems() { return std::exchange(partial_, {}); }

private:
    bool changed_ = false;
    std::set<uint64_t> items_;
    PartialItems partial_;
};

}  // namespace ArchiveApi
