/*
 * Looks up items of one type in the backup of a given time. Each lookup builds a selection with a
 * single query and runs it in the session; the single-item functions build on the one that returns
 * a reader, and differ in whether a missing item gives an empty result or an exception.
 */
#include "archive/sessions/client/select_item.h"

#include "archive/sessions/client/messages.h"
#include "core/common/error.h"

namespace VizOdiziv {

std::unique_ptr<ItemsReader> SelectArchiveItems(ArchiveSession& session, const Common::String& path,
                                                uint32_t item_type, int64_t backup_time,
                                                TraversalKind traversal,
                                                std::optional<uint32_t> rank) {
    ItemSelection selection{{{
        .What = {.BackupTime = backup_time, .Path = path, .Traversal = traversal},
        .Where = {.ItemFilter = MakeItemTypePredicate(item_type)},
    }}};
    // Tests whether a rank was given, not its value: rank 0 selects {0}, while no rank leaves the
    // option at its default.
    if (rank) selection.Options.PropertyRanks = {*rank};
    return session.SelectItems(selection);
}

std::optional<ArchiveItem> FindArchiveItem(ArchiveSession& session, const Common::String& path,
                                           uint32_t item_type, int64_t backup_time,
                                           std::optional<uint32_t> rank) {
    ItemEnumeratorOverItemsReader items(
        SelectArchiveItems(session, path, item_type, backup_time, TraversalKind::Item, rank));
    // Only the first result counts; further ones would be ignored.
    if (!items.IsValid()) return {};
    return items.GetValue();
}

ArchiveItem GetArchiveItem(ArchiveSession& session, const Common::String& path, uint32_t item_type,
                           int64_t backup_time, std::optional<uint32_t> rank) {
    auto item = FindArchiveItem(session, path, item_type, backup_time, rank);
    if (!item) throw Common::Error(Messages::ItemNotFound, path, backup_time, item_type);
    // Moves the item out of the optional instead of copying it.
    return *std::move(item);
}

}  // namespace VizOdiziv
