#pragma once

#include <mutex>

#include "archive/format/item.h"

namespace ArchiveApi {

class ArchiveOptions;
class SliceEnumerator;

// A whole archive, as its root item, whose children are the slices, one a backup. What an archive
// that is only read can't do throws 0x1703E9: here that is everything that is not pure.
class Archive : public Item {
public:
    uint64_t GetId() final { return ITEM_ID_ROOT; }
    bool IsItemInvalidated() final { return false; }

    // May be used as long as the archive.
    virtual ArchiveOptions& GetArchiveOptions() = 0;
    // Ends the session that is being written; the archive has it from now on.
    virtual void Save();
    virtual std::shared_ptr<Item> GetLastSubitem() = 0;
    // An item that was memorized can be had again by its id, also after its record was written.
    virtual void MemorizeItem(Item& item);
    virtual std::shared_ptr<Item> GetMemorizedItem(uint64_t id);
    virtual std::shared_ptr<SliceEnumerator> EnumSlices() = 0;
    virtual std::recursive_mutex& GetMutex() = 0;
};

}  // namespace ArchiveApi
