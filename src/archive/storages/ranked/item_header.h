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
    ItemHeader(uint32_t rank, ItemUid uid, std::shared_ptr<ItemWritingDatabaseProvider> databases);

    void AddProperties(uint32_t rank, const PropertyTree& properties);  // over those of before
    void AddBlob(const BlockInfo& blob, const BlockRange& range);
    void AddChildReference(const ItemUid& uid);
    static std::shared_ptr<ItemHeader> CreateChild(const std::shared_ptr<ItemHeader>& parent,
                                                   uint32_t rank, ItemUid uid);

    void Close();  // writes the rows
};

}  // namespace VizOdiziv
