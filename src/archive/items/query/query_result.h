#pragma once

#include "archive/items/item_reader.h"

namespace VizOdiziv {

// One result of a query. Results travel in frames, vectors of them.
struct ItemData {
    uint64_t Id = 0;  // counts the results of a view from 0; its blobs are opened by it
    ItemUid Uid;      // with the path on which the query came to the item
    uint32_t Rank = 0;
    PropertySets Properties;  // "QueryIndex", of rank 0x10000, says which query gave it
    std::vector<BlockInfo> Blobs;

    static void VisitFields(auto& record, auto&& field) {
        field(1, record.Id);
        field(2, record.Uid);
        field(3, record.Rank);
        field(4, record.Properties);
        field(5, record.Blobs);
    }
};

}  // namespace VizOdiziv
