#pragma once

#include <functional>

#include "archive/format/records/attribute_records.h"
#include "archive/format/units/input_streams.h"

// The records of items, for whoever goes through all of an archive. There may be many millions, so
// they are not read field by field from their unit, but as bytes in memory, and no further than is
// asked for.
namespace ArchiveApi {

#pragma pack(push, 1)
struct StoredPart {
    UnitPosition GetPosition() const { return {unit_offset, offset_in_unit}; }

    uint64_t unit_offset;
    uint32_t offset_in_unit, size, unit_span;
};
struct StoredDigests {
    uint32_t offset_in_unit = ~uint32_t{0};  // there are none
    uint64_t unit_offset = 0;
    uint32_t unit_span = 0;
};
#pragma pack(pop)

// Throws for a record that is cut.
class ItemRecord {
public:
    using Bytes = std::span<const uint8_t>;

    explicit ItemRecord(Bytes record);

    Bytes GetBytes() const { return bytes_; }        // without the children
    Bytes GetResident() const { return resident_; }  // what stands before the other attributes
    Bytes GetChildren() const { return children_; }  // a block of them
    const StoredDigests& GetDigests() const { return digests_; }
    bool HasDigests() const { return digests_.offset_in_unit != ~uint32_t{0}; }

    void VisitResident(const std::function<void(uint32_t id, Bytes data)>& visit) const;
    // Calls the function for each non-resident attribute, with its index.
    void VisitNonresident(
        const std::function<void(uint32_t index, std::span<const StoredPart>)>& visit) const;

private:
    Bytes bytes_, resident_, nonresident_, children_;
    StoredDigests digests_;
};

// The children that one block lists, as far as it can be read.
struct ItemList {
    struct Item {
        void SetRecord(UnitPosition record_position, const ItemRecord& record) {
            position = record_position;
            size = record.GetBytes().size();
            has_digests = record.HasDigests();
        }

        uint64_t id;
        UnitPosition position{};  // of the record, with its length; invalid where it is lost
        uint32_t size = 0;        // without the length, and without children
        bool has_digests = false;
    };

    uint64_t parent_id;
    std::vector<Item> items{};
    Common::Error damage{};
};

// Calls the function for a block of children, and then for those in the records of the children.
void VisitItemLists(uint64_t parent_id, InputStream block,
                    const std::function<void(ItemList list)>& visit);

}  // namespace ArchiveApi
