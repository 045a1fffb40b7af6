#pragma once

#include <optional>
#include <vector>

#include "archive/format/reading/input_archive.h"
#include "archive/format/reading/input_children.h"
#include "archive/format/reading/nonresident_stream.h"
#include "archive/format/records/attribute_hash.h"

namespace ArchiveApi {

class InputSession;

// One item of an archive, as its record tells. The archive shares it while somebody holds it; once
// that is gone, the item can only be dropped. What takes long, the descriptions of non-resident
// attributes and the digests, is read when it is asked for. Whoever shares an item with other
// threads holds the archive's mutex for everything but reading streams.
class InputItem {
public:
    // Without a record the item has no attributes; children may be added.
    InputItem(InputArchive& archive, uint64_t id, uint64_t parent_id,
              std::unique_ptr<InputStream> record);
    ~InputItem();
    InputItem(const InputItem&) = delete;

    uint64_t GetId() const { return id_; }
    uint64_t GetParentId() const { return parent_id_; }
    InputArchive& GetArchive() const { return archive_; }

    // Throws MetadataReadError for an item whose record is lost. So does a walk through its
    // children.
    const std::vector<ResidentAttribute>& GetResidentAttributes() const;
    const std::vector<NonresidentAttribute>& GetNonresidentAttributes();
    // Only the first parts of an attribute count from now on.
    void SetNonresidentPartCount(size_t attribute, uint32_t count);

    // ---- Children

    void AddChildren(const InputSession& session);  // that it tells of
    bool HasChildren() {
        ChildCursor cursor;
        return children_.Next(cursor);
    }
    bool MoveToNextChild(ChildCursor& cursor) { return children_.Next(cursor); }
    bool IsChildInvalidated(const ChildCursor& cursor);
    std::shared_ptr<InputItem> GetChild(const ChildCursor& cursor);
    std::shared_ptr<InputItem> FindSubitem(uint64_t id);  // also among those of earlier versions
    std::shared_ptr<InputItem> GetLastChild();
    // An item that the archive does not share, with the children of this session.
    std::shared_ptr<InputItem> LoadChild(const InputSession& session, const ChildCursor& cursor);

    // The item that this one links to, or null. The version before is kept.
    std::shared_ptr<InputItem> GetLinkedItem(uint16_t kind);

    // ---- State

    void InvalidateItem();
    bool IsItemInvalidated();
    // Attributes of it are missing, or have lost their end.
    bool IsItemPartiallyBroken();
    bool HasRawPosition() const { return raw_position_.IsValid(); }
    UnitPosition GetRawPosition() const;  // of the record, with its length. Throws DataReadError
    // Of the unit with the record; kNoOffset without one.
    uint64_t GetBlockOffset() const { return raw_position_.unit_offset; }

    // ---- Data and digests

    // Where the record with the digests lies; null when there is none.
    std::shared_ptr<Mark> GetHashMark();
    bool IsHashAvailable();  // a damaged record has the digests before the damage
    NonresidentAttributeHash* GetAttributeHash(uint32_t attribute_id);  // null without digests
    // Where a block of an attribute with digests lies; null when it is damaged or gone.
    std::shared_ptr<Mark> GetNonresidentMark(uint32_t attribute_id, uint32_t block);
    std::unique_ptr<NonresidentInputStream> GetNonresidentStream(
        const NonresidentAttribute& attribute);

private:
    struct HashPosition {
        UnitPosition position;
        uint32_t raw_size;
    };

    Common::Error GetLoss() const;
    void LoadResidentAttributes(InputStream& record);
    NonresidentAttribute LoadNonresidentAttribute(InputStream& descriptions, uint32_t index);
    void LoadHashes();

    InputArchive& archive_;
    const std::weak_ptr<void> archive_lifetime_;
    const uint64_t id_, parent_id_;
    UnitPosition raw_position_;
    std::vector<ResidentAttribute> resident_;
    std::unique_ptr<InputStream> descriptions_;  // of non-resident attributes; null once loaded
    std::vector<NonresidentAttribute> nonresident_;
    bool is_broken_ = false;  // a value that items share is missing
    MulitiInputChildren children_;
    std::shared_ptr<InputItem> linked_;  // the version before, once it was asked for

    std::optional<HashPosition> hash_position_;
    bool is_hash_loaded_ = false;
    std::map<uint32_t, NonresidentAttributeHash> hashes_;
};

// The way of a walk through the items below one: each item on it with the child that comes next.
struct WalkLevel {
    std::shared_ptr<InputItem> item;
    ChildCursor cursor{};
};

// Goes on to the next child of the last item, or else of those above it. Null when none is left.
// Where an item's list of children is damaged this throws, and the next call goes on behind that.
WalkLevel* MoveToNextItem(std::vector<WalkLevel>& path);

}  // namespace ArchiveApi
