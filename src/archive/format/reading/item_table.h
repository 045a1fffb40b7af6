#pragma once

#include "archive/format/reading/input_archive.h"
#include "archive/format/records/item_records.h"

namespace ArchiveApi {

// All items of an archive, also those that were deleted: who is whose child, and where the records
// lie. For work on a whole archive, which would take far longer with an InputItem for each.
class ItemTable {
public:
    using Item = ItemList::Item;

    ItemTable() = default;
    explicit ItemTable(InputArchive& input);

    // By id, of all sessions. Of a child that several list, the last record counts. Where some may
    // be missing, the error tells.
    std::vector<const Item*> GetChildren(uint64_t id, Common::Error* damage = nullptr) const;

    // In the order of their records, also what hangs nowhere.
    const std::vector<ItemList>& GetLists() const { return lists_; }

private:
    std::vector<ItemList> lists_;
    std::vector<std::pair<uint64_t, const ItemList*>> by_parent_;
};

// The record of an item as bytes, with the non-resident attributes that it has from another one.
class StoredItem {
public:
    // Without a size, the record has no children. Throws MetadataReadError for one that is lost.
    StoredItem(InputArchive& input, const ItemTable::Item& item);
    StoredItem(StoredItem&&) = default;  // a copy's record would lie in the bytes of the other

    const ItemRecord& GetRecord() const { return record_; }
    // Of how many parts a non-resident attribute is left, if it has lost some.
    std::optional<uint32_t> GetPartCount(uint32_t attribute) const;
    void VisitParts(const std::function<void(const StoredPart&)>& visit) const;  // that are left

private:
    InputArchive& input_;
    uint64_t data_id_;  // of the item that has the data
    std::vector<uint8_t> bytes_;
    ItemRecord record_;
};

}  // namespace ArchiveApi
