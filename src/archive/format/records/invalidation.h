#pragma once

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <vector>

#include "archive/format/records/attribute_records.h"

// Nothing in an archive is deleted in place. A later session says which items no longer count, and
// of which attributes only the first parts do.
namespace ArchiveApi {

enum InvalidationState : uint32_t {
    ITEM_VALID = 0,
    ITEM_INVALIDATED = 1,
    ITEM_INVALIDATED_BEFORE_CHECKPOINT = 2,  // its space may be free already
};

// The functions may be called on any thread.
class InvalidateItemsSupp {
public:
    virtual ~InvalidateItemsSupp() = default;
    virtual void InvalidateItem(uint64_t id) = 0;
    virtual InvalidationState IsItemInvalidated(uint64_t id) = 0;
    virtual bool HasInvalidatedItems() = 0;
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
    bool HasInvalidatedItems() override;
    void SetAttributeCount(uint64_t id, uint32_t attribute, uint32_t parts) override;
    std::optional<uint32_t> GetAttributeCount(uint64_t id, uint32_t attribute) override;

    std::set<uint64_t> GetInvalidatedItems(uint64_t first_id);  // from this one on
    PartialItems GetPartialItems();
    void Clear();
    bool HasChanges();  // also after they were cleared

private:
    std::mutex mutex_;
    bool changed_ = false;
    std::set<uint64_t> items_;
    PartialItems partial_;
};

// The ids from the first to the last.
struct IdRun {
    uint64_t first, last;
    auto operator<=>(const IdRun&) const = default;
};

// Items that stored lists declare invalid. The lists are believed in nothing: they need not be
// sorted, and may overlap.
class InvalidateHandler {
public:
    InvalidateHandler() = default;
    explicit InvalidateHandler(std::vector<IdRun> runs);
    bool IsItemInvalidated(uint64_t id) const;
    bool IsEmpty() const { return runs_.empty(); }

private:
    std::vector<IdRun> runs_;  // sorted, with gaps between them
};

// What sessions that were read declare, and what is added to that without being stored.
class InputSessionInvalidateSupp final : public OutputInvalidateSupp {
public:
    InputSessionInvalidateSupp(InvalidateHandler before_checkpoint, InvalidateHandler others,
                               PartialItems partial)
        : before_checkpoint_(std::move(before_checkpoint)),
          others_(std::move(others)),
          stored_partial_(std::move(partial)) {}

    InvalidationState IsItemInvalidated(uint64_t id) override;
    bool HasInvalidatedItems() override;
    std::optional<uint32_t> GetAttributeCount(uint64_t id, uint32_t attribute) override;

private:
    const InvalidateHandler before_checkpoint_, others_;
    const PartialItems stored_partial_;
};

// That of an archive: of its sessions, and of the one that is being appended, which takes what is
// new. Without that one, InvalidateItem throws InvalidApiUsage. Neither is owned; both may be null.
class InputInvalidateSupp final : public InvalidateItemsSupp {
public:
    void SetSession(InvalidateItemsSupp* session) { session_ = session; }
    void SetOutput(InvalidateItemsSupp* output) { output_ = output; }

    void InvalidateItem(uint64_t id) override;
    InvalidationState IsItemInvalidated(uint64_t id) override;
    bool HasInvalidatedItems() override;
    void SetAttributeCount(uint64_t id, uint32_t attribute, uint32_t parts) override;
    std::optional<uint32_t> GetAttributeCount(uint64_t id, uint32_t attribute) override;

private:
    InvalidateItemsSupp* session_ = nullptr;
    InvalidateItemsSupp* output_ = nullptr;
};

}  // namespace ArchiveApi
