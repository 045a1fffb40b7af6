#pragma once

#include <functional>

#include "archive/format/reading/item_table.h"
#include "core/file/punch_holes.h"

namespace ArchiveApi {

// Gives disk space of the data file back that the archive no longer needs: as holes, in which
// nothing is written again. The file only grows. What counts is the archive as it was opened: what
// a session declares invalid that is still being written is kept, because it may never end.
//
// Deletions ask for it, by FreeUnusedData (maintenance.h).
class BlockSparser {
public:
    // Finds the data of all items that are kept, as a function tells by their ids. From `data_end`
    // on there may be that of a new session, which stays. Throws when that of an item can't be
    // told, since then nothing may be freed.
    BlockSparser(InputArchive& input, const ItemTable& items, Common::file_object& data_file,
                 uint64_t data_end, const std::function<bool(uint64_t)>& is_kept);

    uint64_t GetUsedSize() const { return used_size_; }  // of the data file, by these items
    bool CanFree();
    void SparseBlocks();  // does nothing to a file that can have no holes

private:
    Common::SparsePlanner planner_;
    uint64_t used_size_ = 0;
};

}  // namespace ArchiveApi
