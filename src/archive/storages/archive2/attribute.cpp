/*
 * Packs ranks, names, parts and tags into attribute ids, and reads and writes the resident records
 * that identify an item. Each number is checked against its room before it is shifted, so none can
 * spill into its neighbour. The rank of an item is stored only in the id, so ReadItemRecord has to
 * take it from there.
 */
#include "archive/storages/archive2/attribute.h"

#include "archive/storages/archive2/messages.h"
#include "core/common/checked_cast.h"
#include "core/common/exception.h"

namespace VizOdiziv {
namespace {

using ArchiveApi::ATTRIBUTE_RESIDENT;

void EnsureFits(uint32_t value, uint32_t greatest, Common::Here here = {}) {
    if (value > greatest) throw Common::Error(Common::RaisedText(Messages::ItemDataTooBig, here));
}

}  // namespace

uint32_t MakeAttributeId(uint32_t rank, uint8_t tag) {
    EnsureFits(rank, 0xFF);
    return rank << 8 | tag;
}

uint32_t MakePropertyAttributeId(uint32_t rank, uint16_t name_id, uint8_t tag, uint32_t part) {
    EnsureFits(name_id, MaxPropertyNameEncodingId);
    EnsureFits(part, MaxPartNumber);
    // The name is split around bit 23, which stays 0. Name 200 (0xC8) with rank 1, tag C4 and part
    // 0: the upper bits give 0x1000000, the lower 0x480000, the id is 0x014801C4.
    return part << 29 | (name_id & 0xF80) << 17 | (name_id & 0x7F) << 16 |
           MakeAttributeId(rank, tag);
}

uint32_t MakePropertyNameEncodingAttributeId(uint16_t name_id) {
    EnsureFits(name_id, MaxPropertyNameEncodingId);
    return name_id << 8 | PropertyNameEncodingAttributeTag;
}

uint16_t ExtractPropertyNameEncodingId(uint32_t id) {
    // A stored id can hold up to 24 bits here, more than a name may have: 0x1000C3 gives 4096 and
    // fails the check below.
    const auto name_id = Common::CheckedCast<uint16_t>(id >> 8);
    Common::CheckExpression(name_id <= MaxPropertyNameEncodingId,
                            "propertyNameId <= MaxPropertyNameEncodingId");
    return name_id;
}

std::vector<uint8_t> ReadAttribute(ArchiveApi::AttributeEnumerator& attribute) {
    std::vector<uint8_t> data(attribute.Size());
    attribute.SetStreamToKeyPoint(0);
    attribute.Read(data.data(), data.size());
    return data;
}

void WriteAttribute(ArchiveApi::Item& item, uint32_t id, std::span<const uint8_t> data) {
    item.ResetAttribute(id, ATTRIBUTE_RESIDENT);
    item.WriteAttribute(id, ATTRIBUTE_RESIDENT, data.data(), data.size());
}

// Other tags are skipped before their data is read. The two records may come in either order. Only
// the first uid counts, and the rank comes from that one; later ones are ignored.
ItemRecord ReadItemRecord(ArchiveApi::Item& item) {
    ItemRecord record;
    bool has_uid = false;
    for (const auto attributes = item.EnumAttributes(ATTRIBUTE_RESIDENT); attributes->Next();) {
        const uint8_t tag = GetAttributeTag(attributes->GetId());
        if (tag != ItemUidAttributeTag && tag != ReferencePathAttributeTag) continue;
        const std::vector<uint8_t> data = ReadAttribute(*attributes);
        Serialization::FlatDeserializer fields(data, kWithHeader);
        if (tag == ReferencePathAttributeTag) {
            record.ReferencePath = fields.ReadWideStringField(1);
        } else if (!std::exchange(has_uid, true)) {
            ReadFields(fields, record.Uid);
            record.Rank = GetAttributeRank(attributes->GetId());
        }
    }
    if (!has_uid) throw Common::Error(Messages::ItemDataInvalid);
    return record;
}

void WriteItemRecord(ArchiveApi::Item& item, const ItemRecord& record) {
    WriteAttribute(item, MakeAttributeId(record.Rank, ItemUidAttributeTag),
                   MakeRecord(kWithHeader, [&](auto& to) { WriteFields(to, record.Uid); }));
    // Without a path no attribute is written, and the record reads back without one.
    if (record.ReferencePath)
        WriteAttribute(
            item, MakeAttributeId(record.Rank, ReferencePathAttributeTag),
            MakeRecord(kWithHeader, [&](auto& to) { to.Write(1, *record.ReferencePath); }));
}

}  // namespace VizOdiziv
