#pragma once

#include <functional>
#include <mutex>
#include <tuple>

#include "archive/format/records/invalidation.h"
#include "archive/format/units/unit.h"

// The reading half of an archive, as its items, its writing half and its repair see it.
namespace ArchiveApi {

class InputItem;
class InputStream;
class InputStreamManager;
class ItemIdEnumerator;
class SharedValues;
struct MetadataEnd;

// How the last session of an archive ended.
enum PreloadSessionResult : uint32_t {
    SF_FINISHED = 0,
    SF_EMPTY = 1,        // there is none
    SF_INTERRUPTED = 2,  // with an error, or completed later
    SF_ABORTED = 3,
    SF_BROKEN = 4,  // not at all
};

// A link of kind LINK_VERSION, with the place of the record of the item that it leads to.
struct LinkRecord {
    uint64_t from_id, to_id;
    UnitPosition to_position;

    auto operator<=>(const LinkRecord& other) const {
        return std::tie(from_id, to_id) <=> std::tie(other.from_id, other.to_id);
    }
    bool operator==(const LinkRecord& other) const {
        return from_id == other.from_id && to_id == other.to_id;
    }
};

// Stands before the first item until MoveNext is called.
class InputArchiveItemEnumerator {
public:
    virtual ~InputArchiveItemEnumerator() = default;
    virtual bool MoveNext() = 0;
    virtual uint64_t GetCurrentId() = 0;                      // ITEM_ID_MAX without one
    virtual std::shared_ptr<InputItem> GetCurrentItem() = 0;  // null unless somebody has it open
};

// Where the records of items lie that new ones link to. An item has to be prepared first.
class LinkHelper {
public:
    virtual ~LinkHelper() = default;
    virtual bool PrepareLinkedItem(uint64_t id) = 0;        // false: no item of this archive
    virtual UnitPosition GetItemPosition(uint64_t id) = 0;  // invalid for others
};

// What a slice takes in the data file: up to its end, by itself, and of the file with all else.
struct SliceSizes {
    uint64_t total = ~uint64_t{0}, own = ~uint64_t{0}, own_in_file = ~uint64_t{0};
};

// Takes an item's id and the place of its record.
using ItemVisitor = std::function<void(uint64_t id, UnitPosition position)>;

class InputArchive {
public:
    virtual ~InputArchive() = default;
    virtual InputStreamManager* GetInputDataStreamManager() = 0;  // null without a data file
    virtual void CheckLastSessionData() = 0;
    virtual void CheckLastSession(bool force) = 0;
    virtual PreloadSessionResult GetPreloadSessionResult() = 0;
    virtual uint64_t GetLastItemId() = 0;
    virtual uint64_t GetLastCompleteItemId() = 0;  // of the session before the last one

    // An item is shared while somebody holds it.
    virtual std::shared_ptr<InputItem> FindOpenItem(uint64_t id) = 0;
    virtual std::shared_ptr<InputItem> GetItemAt(uint64_t id, UnitPosition position) = 0;
    // Without a record, an item that is not open yet has no attributes.
    virtual std::shared_ptr<InputItem> GetItem(uint64_t id, uint64_t parent_id = ITEM_ID_MAX,
                                               std::unique_ptr<InputStream> record = {}) = 0;
    virtual std::shared_ptr<InputItem> GetLinkedItem(uint16_t kind, uint64_t id) = 0;
    virtual std::shared_ptr<InputItem> GetRootLinkedItem(uint64_t id) = 0;
    virtual void ReleaseItem(uint64_t id) = 0;
    // In the order of their records, also those that were deleted.
    virtual void VisitItemsWithDigests(const ItemVisitor& visit) = 0;
    // The children of an item of the last session that only the paths of others tell.
    virtual std::shared_ptr<ItemIdEnumerator> EnumItemIdSet(uint64_t id) = 0;

    virtual LinkHelper& GetLinkHelper() = 0;
    virtual InvalidateItemsSupp& GetInvalidateItemsSupp() = 0;
    virtual void SetOutputInvalidateItemsSupp(InvalidateItemsSupp* output) = 0;
    // By links of kind LINK_VERSION.
    virtual std::shared_ptr<InputArchiveItemEnumerator> EnumLinkedFromItems(
        uint64_t id, uint64_t largest_id, bool skip_invalidated) = 0;
    virtual std::shared_ptr<InputArchiveItemEnumerator> EnumLinkedToItems(
        uint64_t id, bool skip_invalidated) = 0;

    virtual const MetadataEnd& GetMetadataEnd() = 0;  // where the next session goes, and how
    virtual uint64_t GetDataSize(uint32_t type) = 0;  // 3: the end of the data that items use

    virtual SliceSizes GetSliceSizes(uint64_t slice_id) = 0;
    virtual uint64_t GetNextSliceId(uint64_t slice_id) = 0;  // ITEM_ID_MAX behind the last
    virtual uint64_t GetPrevSliceId(uint64_t slice_id) = 0;  // 0 before the first
    virtual std::shared_ptr<SharedValues> GetDeduplicationStorage() = 0;
    virtual std::recursive_mutex& GetMutex() = 0;
    // Expires with the archive: items may be dropped later.
    virtual std::weak_ptr<void> GetLifetime() = 0;
};

}  // namespace ArchiveApi
