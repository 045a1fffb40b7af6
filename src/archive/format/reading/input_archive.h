#pragma once

#include "archive/format/records/invalidation.h"
#include "archive/format/units/unit.h"

// What the reading half of an archive shares with its items, its writing half and its repair.
namespace ArchiveApi {

// The reading half itself: files_input_archive.h.
class RiFilesInputArchive;
using InputArchive = RiFilesInputArchive;

class InputItem;
class SharedValues;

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

// Asked for like the size of a DataType: where the data ends that items use.
constexpr uint32_t kDataEnd = 3;

// What a slice takes in the data file: up to its end, by itself, and of the file with all else.
struct SliceSizes {
    uint64_t total = ~uint64_t{0}, own = ~uint64_t{0}, own_in_file = ~uint64_t{0};
};

}  // namespace ArchiveApi
