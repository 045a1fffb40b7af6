#pragma once

#include "archive/storages/ranked/item_header.h"

namespace VizOdiziv {

// Writes the rows of items in the order in which they are posted, each group of `limit` in one
// transaction, on a thread of its own.
//
// When a group fails, the backup misses items. The error is thrown by the next Post that fills a
// group, and by each Finish.
class ItemsBuffer {
public:
    ItemsBuffer(std::shared_ptr<Data::Connection> connection, size_t limit);
    ~ItemsBuffer();  // what isn't written is dropped

    // Any thread. Who fills a group waits until the thread has taken it.
    void Post(std::shared_ptr<ItemHeader> item);

    void Finish();  // writes the rest; nobody posts meanwhile
};

}  // namespace VizOdiziv
