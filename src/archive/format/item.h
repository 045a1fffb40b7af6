#pragma once

#include <memory>
#include <vector>

#include "archive/format/records/attribute_records.h"

// What users of an archive see: items with attributes and children. What an item can't do, because
// it was read or because it is being written, throws InvalidApiUsage: here that is everything.
namespace ArchiveApi {

class ItemEnumerator;
class AttributeEnumerator;

// The kind of an attribute: 0 is resident, all else non-resident. DEDUBLICATED_RESIDENT may be
// added.
enum AttributeKind : uint32_t { ATTRIBUTE_RESIDENT = 0, ATTRIBUTE_NONRESIDENT = 1 };

class Item {
public:
    virtual ~Item() = default;
    virtual uint64_t GetId() = 0;

    virtual std::shared_ptr<Item> CreateSubitem();
    // A new version of an item: what did not change is not stored again.
    virtual std::shared_ptr<Item> CreateLinkedSubitem(uint64_t link_to);

    virtual std::shared_ptr<Item> GetLinkedItem();      // the version before, or null
    virtual std::shared_ptr<Item> GetRootLinkedItem();  // the first version, or null
    // Unlike EnumSubitems, also finds the children of earlier versions. Null when there is none.
    virtual std::shared_ptr<Item> FindSubitem(uint64_t id);
    // Newer versions, as far as this id, and older ones, but for those that were deleted. GetItem
    // gives null for one that nobody has open.
    virtual std::shared_ptr<ItemEnumerator> EnumLinkedFromItems(uint64_t largest_id);
    virtual std::shared_ptr<ItemEnumerator> EnumLinkedToItems();

    // Appends to the attribute, or begins it. Resident ones have a limit each, InvalidApiUsage, and
    // all of an item together, BlockTooBig.
    virtual void WriteAttribute(uint32_t id, uint32_t kind, const void* data, uint64_t size);
    virtual void DeriveNonresidentAttributes(Item& source);
    virtual void ResetAttribute(uint32_t id, uint32_t kind);
    // Goes on with a non-resident attribute whose data was flushed.
    virtual void AppendAttribute(uint32_t id, uint32_t kind);
    // The next byte written has this offset in the attribute, and may become a place to read from.
    virtual void SetKeyPoint(uint64_t offset);

    virtual std::shared_ptr<ItemEnumerator> EnumSubitems();
    virtual std::shared_ptr<AttributeEnumerator> EnumAttributes(uint32_t kind);

    virtual void InvalidateItem();
    virtual bool IsItemInvalidated();
    virtual bool IsItemPartiallyBroken();
    virtual void Close();
    virtual std::shared_ptr<Item> Clone();
};

// Stands before the first item until Next is called.
class ItemEnumerator {
public:
    virtual ~ItemEnumerator() = default;
    virtual bool Next() = 0;
    virtual std::shared_ptr<Item> GetItem() = 0;
    virtual uint64_t GetItemId() { return GetItem()->GetId(); }
};

// Where a part of an attribute begins in the data file, and the size of all units that it lies in.
struct RawBlock {
    uint64_t unit_offset, offset_in_unit, size;
};

// Stands before the first attribute until Next is called. Without a current attribute all but Next
// throw InvalidApiUsage.
class AttributeEnumerator {
public:
    virtual ~AttributeEnumerator() = default;
    virtual bool Next() = 0;
    virtual uint32_t GetId() = 0;
    virtual uint64_t Size() = 0;
    virtual std::vector<RawBlock> GetDataBlocks() = 0;
    virtual std::vector<RawBlock> GetHashBlocks() = 0;
    virtual uint64_t Read(void* buffer, uint64_t size) = 0;
    // Gives how much was skipped, but for a resident attribute its new offset.
    virtual uint64_t Skip(uint64_t count) = 0;
    // Goes to the last key point that is not behind this offset, and gives its offset.
    virtual uint64_t SetStreamToKeyPoint(uint64_t offset) = 0;
    // How many of these bytes, which begin at the offset of a block, have the stored digests.
    virtual uint64_t Check(uint64_t offset, const void* data, uint64_t size) = 0;
    // The size of the block that begins there, or how far behind the beginning of its block the
    // offset lies. 0 without digests.
    virtual uint64_t GetCheckDataSize(uint64_t offset) = 0;
};

}  // namespace ArchiveApi
