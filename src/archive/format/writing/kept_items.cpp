/*
 * Walks the archive from the root and collects the ids of the items that are kept. A deleted child
 * is skipped with all below it, unless a link to an earlier version leads there. When nothing is
 * deleted there is no walk, and Contains accepts any id.
 */
#include "archive/format/writing/kept_items.h"

#include "archive/format/reading/files_input_archive.h"

namespace ArchiveApi {
namespace {

bool IsAnythingDeleted(InputArchive& input) {
    return input.GetInvalidateItemsSupp().HasInvalidatedItems();
}

}  // namespace

KeptItems::KeptItems(InputArchive& input)
    : KeptItems(input, IsAnythingDeleted(input) ? ItemTable(input) : ItemTable()) {}

KeptItems::KeptItems(InputArchive& input, const ItemTable& items)
    : is_nothing_deleted_(!IsAnythingDeleted(input)), last_id_(input.GetLastItemId()) {
    if (is_nothing_deleted_) return;
    const LinkTable& links = input.GetLinks();
    ItemIdSet shown;  // all whose children are kept
    std::vector<uint64_t> next;
    const auto show_children = [&](uint64_t id) {
        if (shown.Insert(id)) next.push_back(id);
    };
    show_children(ITEM_ID_ROOT);
    while (!next.empty()) {
        const uint64_t id = next.back();
        next.pop_back();
        for (const ItemTable::Item* child : items.GetChildren(id)) {
            if (input.GetInvalidateItemsSupp().IsItemInvalidated(child->id)) continue;
            ids_.Insert(child->id);
            show_children(child->id);
        }
        // The earlier version only lends its children: its own id isn't inserted here, so it can
        // be deleted and still be walked.
        if (const LinkRecord* const version = links.Find(id)) show_children(version->to_id);
    }
}

}  // namespace ArchiveApi
