/*
 * Reads the item lists of an archive in one pass and indexes them by parent, so that children are
 * found without opening items. StoredItem then reads a single record and, if the item has a
 * prototype, joins its own resident part to the prototype's remaining bytes.
 */
#include "archive/format/reading/item_table.h"

#include <algorithm>

#include "archive/format/reading/files_input_archive.h"

namespace ArchiveApi {

ItemTable::ItemTable(InputArchive& input) {
    input.VisitLists([this](ItemList list) {
        // Items get their ids after those above them.
        for (const Item& item : list.items)
            if (item.id <= list.parent_id)
                list.damage = Common::Error(Messages::MetadataReadError).With("id", item.id);
        lists_.push_back(std::move(list));
    });
    // The pointers are taken once all lists are there, since a growing vector moves them.
    by_parent_.reserve(lists_.size());
    for (const ItemList& list : lists_) by_parent_.emplace_back(list.parent_id, &list);
    // Stable, so that the lists of one parent stay in the order of their records, on which
    // GetChildren relies.
    std::ranges::stable_sort(by_parent_, {}, &std::pair<uint64_t, const ItemList*>::first);
}

std::vector<const ItemTable::Item*> ItemTable::GetChildren(uint64_t id,
                                                           Common::Error* damage) const {
    std::vector<const Item*> children;
    for (const auto& [parent_id, list] : std::ranges::equal_range(
             by_parent_, id, {}, &std::pair<uint64_t, const ItemList*>::first)) {
        for (const Item& item : list->items) children.push_back(&item);
        if (list->damage && damage) *damage = list->damage;
    }
    if (std::ranges::adjacent_find(children, std::ranges::greater_equal(), &Item::id) ==
        children.end())
        return children;
    // Reversed, the last copy of an id comes first, and the stable sort keeps it there for unique:
    // 3, 5a, 5b, 4 becomes 3, 4, 5b.
    std::ranges::reverse(children);
    std::ranges::stable_sort(children, {}, &Item::id);
    const auto copies = std::ranges::unique(children, {}, &Item::id);
    children.erase(copies.begin(), copies.end());
    return children;
}

StoredItem::StoredItem(InputArchive& input, const ItemTable::Item& item)
    : input_(input),
      data_id_(item.id),
      bytes_(input.ReadRecord(item.position, item.size)),
      record_(bytes_) {
    const auto prototype = input.FindPrototype(item.id, item.position);
    if (!prototype) return;
    data_id_ = prototype->id;
    const std::vector<uint8_t> data = input.ReadRecord(prototype->position);
    const ItemRecord data_record(data);
    bytes_.resize(record_.GetResident().size());
    const auto rest = data_record.GetBytes().subspan(data_record.GetResident().size());
    bytes_.insert(bytes_.end(), rest.begin(), rest.end());
    // The record refers to the bytes, which have changed and may have moved, so it is made anew.
    record_ = ItemRecord(bytes_);
}

std::optional<uint32_t> StoredItem::GetPartCount(uint32_t attribute) const {
    return input_.GetInvalidateItemsSupp().GetAttributeCount(data_id_, attribute);
}

void StoredItem::VisitParts(const std::function<void(const StoredPart&)>& visit) const {
    record_.VisitNonresident([&](uint32_t attribute, std::span<const StoredPart> parts) {
        // Without a count, the limit is higher than any number of parts. Of 4 parts with a count
        // of 2, the first 2 are visited.
        const size_t count = std::min<size_t>(parts.size(), GetPartCount(attribute).value_or(~0u));
        std::ranges::for_each(parts.first(count), visit);
    });
}

}  // namespace ArchiveApi
