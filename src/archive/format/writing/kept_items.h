#pragma once

#include <map>

#include "archive/format/reading/input_archive.h"
#include "archive/format/records/item_ids.h"
#include "core/common/error.h"

namespace ArchiveApi {

// The items that backups still show: those that are not deleted and lie below nothing deleted, and
// the children that these have from earlier versions, be they deleted or not.
//
// New items may use their data again. That of others may be gone: a consolidation frees it before
// its new file takes the place of the old one, and may not come to that.
class KeptItems {
public:
    // What is deleted after this may still be there. So is its data until the session has ended.
    explicit KeptItems(InputArchive& input);
    bool Contains(uint64_t id);
    // Once there is one, items may be missing here that backups show.
    const Common::Error& GetError() const { return error_; }

private:
    template <class Call>
    void Try(const Call& call);
    void AddSlice(uint64_t id);
    void AddAll();
    void AddChildren(std::shared_ptr<InputItem> item);

    InputArchive& input_;
    const bool is_nothing_deleted_;
    const std::shared_ptr<InputItem> root_;
    Common::Error error_;
    bool has_all_ = false;
    ItemIdSet ids_;
    // Earlier versions still to be looked through, each with an item that links to it.
    std::map<uint64_t, uint64_t> versions_;
};

}  // namespace ArchiveApi
