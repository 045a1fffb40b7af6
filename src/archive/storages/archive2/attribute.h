#pragma once

#include "archive/format/item.h"
#include "archive/items/item_uid.h"
#include "core/common/error.h"
#include "serialization/flat_record.h"

// An item of a backup is an item of the archive format, and all that it holds are attributes of
// that. The id of an attribute tells what it is:
//
//     bit   31     29 28       24  23  22      16 15      8 7       0
//          | part    | name 7-11 | 0 | name 0-6  | rank    | tag     |
//
// Names of properties have numbers up to 4095, which the backups store. Blobs are non-resident
// attributes, with any tag. All others are resident, and flat records:
//
//     tag C0   1: the whole path of another item, for which this one stands
//         C1   1: name  2: type  3: backup time
//         C2   all properties of the rank; only read
//         C3   a name of a property; of a backup. Its number takes the bits 8 to 19 of the id
//         C4   the value of a property
//         C5   the same in parts of 65535 bytes, if it is larger than one
//         C6   the archive version; of a backup
//
// The records C3 to C6 have neither a header nor tags.
namespace VizOdiziv {

enum AttributeTag : uint8_t {
    ReferencePathAttributeTag = 0xC0,
    ItemUidAttributeTag = 0xC1,
    PropertySetAttributeTag = 0xC2,
    PropertyNameEncodingAttributeTag = 0xC3,
    PropertyValueAttributeTag = 0xC4,
    PropertyPartAttributeTag = 0xC5,
    ArchiveVersionAttributeTag = 0xC6,
};

constexpr uint32_t MaxPropertyNameEncodingId = 4095;
constexpr uint32_t MaxPartNumber = 7;

// A rank, name or part that has no room in the id throws ItemDataTooBig.
uint32_t MakeAttributeId(uint32_t rank, uint8_t tag);
uint32_t MakePropertyAttributeId(uint32_t rank, uint16_t name_id, uint8_t tag, uint32_t part = 0);
uint32_t MakePropertyNameEncodingAttributeId(uint16_t name_id);

constexpr uint8_t GetAttributeTag(uint32_t id) { return id & 0xFF; }
constexpr uint8_t GetAttributeRank(uint32_t id) { return id >> 8 & 0xFF; }
constexpr uint16_t GetPropertyNameId(uint32_t id) { return (id >> 16 & 0x7F) | (id >> 17 & 0xF80); }
constexpr bool IsPropertyAttribute(uint32_t id) {  // of any of the three forms
    const uint8_t tag = GetAttributeTag(id);
    return tag == PropertySetAttributeTag || tag == PropertyValueAttributeTag ||
           tag == PropertyPartAttributeTag;
}
constexpr uint32_t GetPropertyPart(uint32_t id) { return id >> 29; }
uint16_t ExtractPropertyNameEncodingId(uint32_t id);  // of a name that is stored

// ---- Resident attributes

constexpr uint32_t kWithHeader = Serialization::Utf8Strings;
constexpr uint32_t kHeaderless = Serialization::Utf8Strings | Serialization::Headerless;

std::vector<uint8_t> ReadAttribute(ArchiveApi::AttributeEnumerator& attribute);
void WriteAttribute(ArchiveApi::Item& item, uint32_t id, std::span<const uint8_t> data);

// `write` puts the fields into the record.
template <class Function>
std::vector<uint8_t> MakeRecord(uint32_t flags, const Function& write) {
    Serialization::FlatSerializer record(Serialization::kNewestFormat, flags);
    write(record);
    return record.TakeResult();
}

struct ItemRecord {
    ItemUid Uid;
    uint32_t Rank = 0;
    std::optional<Common::String> ReferencePath = {};
};

// Throws ItemDataInvalid for an item without a name.
ItemRecord ReadItemRecord(ArchiveApi::Item& item);
void WriteItemRecord(ArchiveApi::Item& item, const ItemRecord& record);

}  // namespace VizOdiziv
