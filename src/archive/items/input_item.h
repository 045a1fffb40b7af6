#pragma once

#include <deque>

#include "archive/format/hash_data.h"
#include "archive/items/input_archive.h"
#include "archive/items/input_children.h"

namespace ArchiveApi {

class KeyedInputStream;
class NonresidentAttributeHash;

// One item of an archive, as its record tells. The archive shares it while somebody holds it; what
// takes long, the descriptions of non-resident attributes and the digests, is read when asked for.
class InputItem : public std::enable_shared_from_this<InputItem> {
public:
    // Without a record the item has no attributes; children may be added.
    InputItem(InputArchive& archive, uint64_t id, uint64_t parent_id,
              std::unique_ptr<InputStream> record);
    ~InputItem();
    InputItem(const InputItem&) = delete;

    uint64_t GetId() const { return id_; }
    uint64_t GetParentId() const { return parent_id_; }
    InputArchive& GetArchive() const { return archive_; }

    const std::deque<ResidentAttribute>& GetResidentAttributes() const { return resident_; }
    const std::deque<NonresidentAttribute>& GetNonresidentAttributes();
    // Only the first parts of an attribute count from now on.
    void SetNonresidentPartCount(size_t attribute, uint32_t count);

    // ---- Children

    void AddChildren(std::unique_ptr<InputChildren> children);
    void AddChild(uint64_t id, std::unique_ptr<InputStream> record);
    void ResetChildEnumeration(ChildCursor& cursor);
    bool MoveToNextChild(ChildCursor& cursor);
    bool IsChildValid(const ChildCursor& cursor);
    uint64_t GetChildId(const ChildCursor& cursor);
    bool IsChildInvalidated(const ChildCursor& cursor);
    std::shared_ptr<InputItem> GetChild(const ChildCursor& cursor);
    // An item of its own, which the archive does not know.
    std::shared_ptr<InputItem> LoadChild(class InputSession& session, const ChildCursor& cursor);
    std::shared_ptr<InputItem> FindSubitem(uint64_t id);  // also among those of earlier versions
    std::shared_ptr<InputItem> GetLastChild();

    // ---- Links

    std::shared_ptr<InputItem> GetLinkedItem(uint16_t kind);
    std::shared_ptr<InputItem> GetRootLinkedItem();

    // ---- State

    void InvalidateItem() { archive_.GetInvalidateItemsSupp().InvalidateItem(id_); }
    bool IsItemInvalidated() { return archive_.GetInvalidateItemsSupp().IsItemInvalidated(id_); }
    bool IsItemPartiallyBroken();
    bool HasRawPosition() const { return raw_position_.IsValid(); }
    UnitPosition GetRawPosition() const;  // of the record, with its length. Throws 0x1703EF
    uint64_t GetBlockOffset() const;      // of the unit with the record; kNoOffset without one

    // ---- Data and digests

    // Where the record with the digests lies; null when there is none.
    std::shared_ptr<Mark> GetHashMark();
    uint32_t GetHashRawSize() const;  // throws 0x1703E9 when there is none
    bool IsHashAvailable();           // false also when it can't be read
    NonresidentAttributeHash* GetAttributeHash(uint32_t attribute_id);
    // Where a block of an attribute lies; null when the data of it is damaged or gone.
    std::shared_ptr<Mark> GetNonresidentMark(uint32_t attribute_id, uint32_t block);
    std::unique_ptr<KeyedInputStream> GetNonresidentStream(const NonresidentAttribute& attribute);

private:
    InputArchive& archive_;
    uint64_t id_, parent_id_;
    std::deque<ResidentAttribute> resident_;
    std::deque<NonresidentAttribute> nonresident_;
    UnitPosition raw_position_;
};

}  // namespace ArchiveApi
