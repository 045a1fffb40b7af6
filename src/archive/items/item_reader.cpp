/*
 * Supplies what readers do unless they override it, and helpers that read an item's properties
 * rank by rank. The defaults build on each other: HasProperties searches GetPropertyRanks and
 * GetChild walks GetChildren, so a reader that overrides the list gets the search too.
 */
#include "archive/items/item_reader.h"

#include <algorithm>

#include "archive/items/messages.h"
#include "io/enumerators.h"

namespace VizOdiziv {
namespace {

// No set means all ranks in the item's own order, while an empty set means none. Otherwise the
// ranks ascend, as in std::set: 5, 1 and 3 asked of an item with 5 and 1 give 1, 5.
std::vector<uint32_t> ChooseRanks(const DataReader& item,
                                  const std::optional<std::set<uint32_t>>& ranks) {
    if (!ranks) return item.GetPropertyRanks();
    std::vector<uint32_t> present;
    std::copy_if(ranks->begin(), ranks->end(), std::back_inserter(present),
                 [&](uint32_t rank) { return item.HasProperties(rank); });
    return present;
}

}  // namespace

void DataReader::ReadProperties(uint32_t rank, PropertyTree&) const {
    throw Common::Error(Messages::ItemPropertiesNotFound, rank);
}

std::shared_ptr<RandomAccessInputStream> DataReader::ReadBlob(uint8_t tag) const {
    throw Common::Error(Messages::ItemBlobNotFound, tag);
}

bool DataReader::HasProperties(uint32_t rank) const {
    const auto ranks = GetPropertyRanks();
    return std::find(ranks.begin(), ranks.end(), rank) != ranks.end();
}

std::shared_ptr<ItemReader> ItemReader::GetChild(const ItemUid& name) const {
    for (const auto children = GetChildren(); children->IsValid(); children->MoveNext()) {
        auto child = children->GetValue();
        const ItemUid uid = child->GetUid();
        // ItemType isn't compared. With a BackupTime of 0 the first child of that name is
        // returned, whatever its time.
        if (uid.FullPath == name.FullPath &&
            (name.BackupTime == 0 || name.BackupTime == uid.BackupTime))
            return child;
    }
    return nullptr;
}

std::unique_ptr<ItemReaderEnumerator> ItemReader::GetChildren() const {
    return MakeEmptyEnumerator<std::shared_ptr<ItemReader>>();
}

std::shared_ptr<ItemReader> ItemReaderDelegate::FindBlobReader(std::shared_ptr<ItemReader> reader) {
    // A null reader ends the loop too, and is returned as null.
    while (const auto* const delegate = dynamic_cast<const ItemReaderDelegate*>(reader.get()))
        reader = delegate->reader_;
    return reader;
}

bool TryReadItemProperties(const DataReader& reader, uint32_t rank, PropertyTree& properties) {
    // Asked first, because ReadProperties throws for a rank that is absent.
    if (!reader.HasProperties(rank)) return false;
    reader.ReadProperties(rank, properties);
    return true;
}

PropertyTree ReadItemProperties(const DataReader& reader, uint32_t rank) {
    PropertyTree properties;
    reader.ReadProperties(rank, properties);
    return properties;
}

PropertyTree GatherItemProperties(const DataReader& item,
                                  const std::optional<std::set<uint32_t>>& ranks) {
    PropertyTree gathered;
    for (const uint32_t rank : ChooseRanks(item, ranks)) {
        PropertyTree properties = ReadItemProperties(item, rank);
        // merge adds only names that are still absent: with A=1 in the first rank and A=2, B=3 in
        // the second, the result is A=1, B=3.
        if (gathered.empty())
            gathered = std::move(properties);
        else
            gathered.merge(properties);
    }
    return gathered;
}

PropertySets GatherItemPropertiesByRank(const DataReader& item,
                                        const std::optional<std::set<uint32_t>>& ranks) {
    PropertySets gathered;
    // The entry is made before it is read, so a rank with an empty tree is listed too.
    for (const uint32_t rank : ChooseRanks(item, ranks)) item.ReadProperties(rank, gathered[rank]);
    return gathered;
}

}  // namespace VizOdiziv
