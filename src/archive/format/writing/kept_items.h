#pragma once

#include "archive/format/reading/item_table.h"
#include "archive/format/records/item_ids.h"

namespace ArchiveApi {

// The items that backups still show: those that are not deleted and lie below nothing deleted, and
// the children that these have from earlier versions, also from deleted ones.
//
// New items may use their data again. That of others may be gone: a consolidation frees it before
// its new file takes the place of the old one, and may not come to that. What damage hides is not
// here.
class KeptItems {
public:
    // What is deleted after this may still be there. So is its data until the session has ended.
    explicit KeptItems(InputArchive& input);
    KeptItems(InputArchive& input, const ItemTable& items);

    bool Contains(uint64_t id) const {
        // Items with higher ids belong to the session that is being written.
        return is_nothing_deleted_ || id > last_id_ || ids_.Contains(id);
    }

private:
    const bool is_nothing_deleted_;
    const uint64_t last_id_;
    ItemIdSet ids_;
};

}  // namespace ArchiveApi
