#pragma once

#include "archive/storages/ranked/item_writing_database.h"

namespace VizOdiziv {

// What is known of an item that is being written, until its rows are. Children that are written
// before their parent stand below it; others have no place in the tree.
//
// One thread at a time changes one, and different ones at once. They are closed one after the
// other, on whatever thread.
class ItemHeader {
public:
    // Of a backup; the items below it come from CreateChild.
    ItemHeader(uint32_t rank, ItemUid uid, std::shared_ptr<ItemWritingDatabaseProvider> databases)
        : rank_(rank), uid_(std::move(uid)), databases_(std::move(databases)) {}

    void AddProperties(uint32_t rank, const PropertyTree& properties);  // over those of before
    void AddBlob(const BlockInfo& blob, const BlockRange& range);
    void AddChildReference(const ItemUid& uid) { child_references_.push_back(uid); }
    std::shared_ptr<ItemHeader> CreateChild(uint32_t rank, ItemUid uid) const;

    void Close();  // writes the rows

private:
    using ItemIds = std::map<uint32_t, std::vector<uint64_t>>;  // by the rank of their database

    const uint32_t rank_;
    const ItemUid uid_;
    const std::shared_ptr<ItemWritingDatabaseProvider> databases_;
    PropertySets properties_;
    std::map<uint8_t, BlobRecord> blobs_;
    std::vector<ItemUid> child_references_;

    // The children that are written. Their Close changes this while somebody else adds properties.
    // A folder may have a million children, or stand below as many folders, so headers don't hold
    // one another.
    const std::shared_ptr<ItemIds> written_children_ = std::make_shared<ItemIds>();
    std::shared_ptr<ItemIds> written_siblings_;  // the parent's; null for a backup
    bool is_written_ = false;
};

}  // namespace VizOdiziv
