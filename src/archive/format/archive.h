#pragma once

#include <mutex>

#include "archive/format/item.h"

namespace ArchiveApi {

class ArchiveOptions;
class RiFilesInputArchive;
class SliceEnumerator;

// Users see two interfaces:
//
//               implemented by       over
//     Item      InputItemImpl        InputItem              that was read
//               OutputItemImpl       OutputItem             that is being written
//     Archive   InputArchiveImpl     RiFilesInputArchive    that is only read
//               AppendArchiveImpl    RiFilesInputArchive    as it is, and
//                                    OutputArchive          the session that is being written
//
// A whole archive is its root item, whose children are the slices, one a backup. What an archive
// that is only read can't do throws InvalidApiUsage: Save, and what memorizes items.
class Archive : public Item {
public:
    uint64_t GetId() final { return ITEM_ID_ROOT; }
    bool IsItemInvalidated() final { return false; }
    std::shared_ptr<ItemEnumerator> EnumSubitems() final;

    // Whether metadata is damaged. Slices that are lost are there without a record.
    bool IsDamaged();
    // Whether slices were deleted whose data FreeUnusedData (maintenance.h) may find.
    bool HasDeletedSlices();
    // Whether the data file was cut, and no backup has succeeded since. Only writers ask for it.
    virtual bool HasLostData() { return false; }
    // May be used as long as the archive.
    virtual ArchiveOptions& GetArchiveOptions() = 0;
    // Ends the session that is being written; the archive has it from now on.
    virtual void Save();
    // What was invalidated stays so, whatever becomes of that session.
    virtual void SaveInvalidation();
    // Instead of that: when its files have failed, what it has written is cut off. Then the archive
    // takes no more.
    virtual void GiveUp() {}
    std::shared_ptr<Item> GetLastSubitem();
    // An item that was memorized can be had again by its id, also after its record was written.
    virtual void MemorizeItem(Item& item);
    virtual std::shared_ptr<Item> GetMemorizedItem(uint64_t id);
    std::shared_ptr<SliceEnumerator> EnumSlices();
    std::recursive_mutex& GetMutex();

private:
    virtual RiFilesInputArchive& GetInput() = 0;  // as it is, without what is being written
};

}  // namespace ArchiveApi
