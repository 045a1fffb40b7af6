/*
 * Stores and reads the computed properties that tell of references, and collects an item's
 * properties over several ranks. SetActualUid packs a uid into one binary property, and the
 * functions that read it back all end in DecodeActualUid. Both gathering functions go through
 * ChooseRanks, which settles the ranks and the order in which they are read.
 */
#include "archive/items/readers/item_reference.h"

#include <algorithm>

#include "serialization/flat_record.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr char kActualUid[] = "ActualUid";
constexpr char kIsReference[] = "IsReference";

// The field numbers and types have to stay in step with SetActualUid, which writes the record.
ItemUid DecodeActualUid(const Bytes& record) {
    Serialization::FlatDeserializer from(record, Serialization::Utf8Strings);
    ItemUid uid;
    uid.BackupTime = from.ReadPodMarker4(1);
    uid.FullPath = from.ReadWideStringField(2);
    uid.ItemType = from.ReadUInt32(3);
    return uid;
}

std::vector<uint32_t> ChooseRanks(const DataReader& item,
                                  const std::optional<std::set<uint32_t>>& ranks) {
    // Without a set the reader's own order holds; with one the ranks come ascending, as std::set
    // keeps them. Asked for {1, 5, 7}, an item that has 7 and 1 gives 1, 7. An empty set gives no
    // ranks.
    if (!ranks) return item.GetPropertyRanks();
    std::vector<uint32_t> present;
    std::copy_if(ranks->begin(), ranks->end(), std::back_inserter(present),
                 [&](uint32_t rank) { return item.HasProperties(rank); });
    return present;
}

}  // namespace

void SetActualUid(const ItemUid& uid, PropertyTree& properties) {
    Serialization::FlatSerializer to(1, 0);
    to.WritePodMarker4(1, uid.BackupTime);
    to.Write(2, uid.FullPath);
    to.WriteUInt32(3, uid.ItemType);
    properties[kActualUid] = to.TakeResult();
}

std::optional<ItemUid> FindActualUid(const PropertyTree& properties) {
    const auto record = FindTreeProperty<Bytes>(properties, kActualUid);
    // An empty record counts as none here, whereas GetActualUid hands it to the decoder.
    if (!record || record->empty()) return {};
    return DecodeActualUid(*record);
}

std::optional<ItemUid> ReadActualUid(const DataReader& item) {
    PropertyTree properties;
    TryReadItemProperties(item, kComputedPropertiesRank, properties);
    return FindActualUid(properties);
}

ItemUid GetActualUid(const PropertyTree& properties) {
    return DecodeActualUid(GetTreeProperty<Bytes>(properties, kActualUid));
}

void MarkAsReference(PropertyTree& properties) { properties[kIsReference] = true; }

bool IsReference(const PropertyTree& properties) {
    return FindTreeProperty<bool>(properties, kIsReference).value_or(false);
}

void SetChain(uint64_t chain, PropertyTree& properties) { properties["Chain"] = chain; }

PropertyTree GatherItemProperties(const DataReader& item,
                                  const std::optional<std::set<uint32_t>>& ranks) {
    PropertyTree gathered;
    for (const uint32_t rank : ChooseRanks(item, ranks)) {
        // Merging keeps the entries already gathered: {a: 1} and then {a: 2, b: 3} give {a: 1, b:
        // 3}.
        PropertyTree properties = ReadItemProperties(item, rank);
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
    // Indexing makes an entry for each chosen rank, even if reading leaves it empty.
    for (const uint32_t rank : ChooseRanks(item, ranks)) item.ReadProperties(rank, gathered[rank]);
    return gathered;
}

}  // namespace VizOdiziv
