/*
 * Keeps facts about references among an item's properties: its actual uid as a packed record, a
 * reference mark and a chain number. The uid passes through SetActualUid and DecodeActualUid,
 * which have to agree on field numbers and types. PropagateActualUid carries it down the tree, so
 * that items below one with a record need none of their own.
 */
#include "archive/items/readers/reference_properties.h"

#include "io/paths/item_path.h"
#include "serialization/flat_record.h"

namespace VizOdiziv {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr char kActualUid[] = "ActualUid";
constexpr char kIsReference[] = "IsReference";

ItemUid DecodeActualUid(const Bytes& record) {
    Serialization::FlatDeserializer from(record, Serialization::Utf8Strings);
    ItemUid uid;
    uid.BackupTime = from.ReadPodMarker4(1);
    uid.FullPath = from.ReadWideStringField(2);
    uid.ItemType = from.ReadUInt32(3);
    return uid;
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
    // Absent and empty records both mean that there is no actual uid; only others are decoded.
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

std::optional<ItemUid> PropagateActualUid(const ItemReader& item,
                                          const std::optional<ItemUid>& parent) {
    const auto uid = ReadActualUid(item);
    // An own record goes before anything derived from the parent. Without a parent there is
    // nothing to derive from, so the empty result is returned.
    if (uid || !parent) return uid;
    const ItemUid own = item.GetUid();
    // The item's own path is appended as a name: "n" below a parent at P gives the child path "n"
    // of P, in the parent's backup.
    return ItemUid{PathBuilder(parent->FullPath).GetChildPath(own.FullPath), own.ItemType,
                   parent->BackupTime};
}

void MarkAsReference(PropertyTree& properties) { properties[kIsReference] = true; }

bool IsReference(const PropertyTree& properties) {
    // A missing mark reads as false, so ordinary items need none.
    return FindTreeProperty<bool>(properties, kIsReference).value_or(false);
}

void SetChain(uint64_t chain, PropertyTree& properties) { properties["Chain"] = chain; }

}  // namespace VizOdiziv
