#pragma once

#include <mutex>

#include "archive/items/item.h"

namespace ArchiveApi {

class ArchiveOptions;
class SliceEnumerator;

// A whole archive: its root item, whose children are the slices, one a backup.
class Archive : public Item {
public:
    virtual std::shared_ptr<ArchiveOptions> GetArchiveOptions() = 0;
    virtual void Save() = 0;
    virtual std::shared_ptr<Item> GetLastSubitem() = 0;
    // An item that was memorized can be had again by its id, also after its record was written.
    virtual void MemorizeItem(Item& item) = 0;
    virtual std::shared_ptr<Item> GetMemorizedItem(uint64_t id) = 0;
    virtual std::shared_ptr<SliceEnumerator> EnumSlices() = 0;
    virtual std::recursive_mutex& GetMutex() = 0;
};

}  // namespace ArchiveApi
