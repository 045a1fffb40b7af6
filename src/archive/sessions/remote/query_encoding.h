#pragma once

#include "archive/items/item_encoding.h"
#include "archive/items/query/item_query.h"
#include "archive/items/query/query_result.h"

namespace VizOdiziv {

// What remote calls carry of queries: the question, and the results.
void WriteFields(Serialization::FlatSerializer& to, const ItemSelection& selection);
void ReadFields(Serialization::FlatDeserializer& from, ItemSelection& selection);

struct ItemFrame {
    std::vector<ItemData> Items;

    static void VisitFields(auto& record, auto&& field) { field(1, record.Items); }
};

}  // namespace VizOdiziv
