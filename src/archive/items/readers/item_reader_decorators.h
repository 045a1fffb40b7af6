#pragma once

#include <functional>

#include "archive/items/item_reader.h"

// Readers that change what another one shows.
namespace VizOdiziv {

// Passes each child through a function before it is handed out, so that what is done to an item can
// go on to all that is below it. The function hides a child by giving null.
class ChildrenDecoratingItemReader : public ItemReaderDelegate {
public:
    using Decorator = std::function<std::shared_ptr<ItemReader>(std::shared_ptr<ItemReader>)>;

    ChildrenDecoratingItemReader(std::shared_ptr<ItemReader> reader, Decorator decorator)
        : ItemReaderDelegate(std::move(reader)), decorator_(std::move(decorator)) {}

    std::shared_ptr<ItemReader> GetChild(const ItemUid& name) const override;
    std::unique_ptr<ItemReaderEnumerator> GetChildren() const override;

private:
    const Decorator decorator_;
};

// The item and all below it, as items of the backup of that time.
std::shared_ptr<ItemReader> CreateBackupTimeItemReaderDecorator(std::shared_ptr<ItemReader> reader,
                                                                int64_t backup_time);

// The item and all below it, with the properties "ItemType" and "BackupTime" of their own rank.
std::shared_ptr<ItemReader> CreateUidBasedPropertiesItemReaderDecorator(
    std::shared_ptr<ItemReader> reader);

// The item with these properties put over its own ones of the rank. Many items may share them.
std::shared_ptr<ItemReader> CreateAttributesOverridingItemReader(std::shared_ptr<ItemReader> reader,
                                                                 uint32_t rank,
                                                                 PropertyTree overrides);
std::shared_ptr<ItemReader> CreateAttributesOverridingItemReader(
    std::shared_ptr<ItemReader> reader, uint32_t rank,
    std::shared_ptr<const PropertyTree> overrides);

// The item without the properties of these names, whatever their rank.
std::shared_ptr<ItemReader> CreateAttributeFilteringItemReader(std::shared_ptr<ItemReader> reader,
                                                               std::set<std::string> names);

// Hides what isn't of one of the ranks, with all below it: of the item itself null is left. Without
// any ranks nothing is hidden.
void ApplyRankFilter(std::shared_ptr<ItemReader>& reader,
                     const std::optional<std::set<uint32_t>>& ranks);

}  // namespace VizOdiziv
