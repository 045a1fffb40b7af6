/*
 * Stores the properties of one rank as resident attributes of an item, and reads them back. A
 * value that fits goes into one attribute; a larger one is cut into numbered parts. Writing first
 * drops what the same name had before. Reading goes through the attributes once, parses whole
 * values on the way and collects parts by name number, to join them at the end. One attribute may
 * also hold the whole set of a rank.
 */
#include "archive/storages/archive2/item_properties.h"

#include "archive/items/item_encoding.h"
#include "archive/items/messages.h"
#include "archive/storages/archive2/attribute.h"
#include "archive/storages/archive2/messages.h"
#include "archive/storages/failed_backups.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"

namespace VizOdiziv {
namespace {

using ArchiveApi::ATTRIBUTE_RESIDENT;
using ArchiveApi::kMostResidentSize;
using Common::Error;
using Bytes = std::vector<uint8_t>;

// Values in parts, by the numbers of their names.
using LargePropertyParts = std::map<uint16_t, Bytes>;

// Collects the ids before WritePropertyAttributes changes the item, so that no enumeration is
// under way while attributes are reset. An attribute with a whole property set is left out, so it
// is not reset there.
std::vector<uint32_t> FindPropertyAttributes(ArchiveApi::Item& item, uint32_t rank) {
    std::vector<uint32_t> found;
    for (const auto attributes = item.EnumAttributes(ATTRIBUTE_RESIDENT); attributes->Next();) {
        const uint32_t id = attributes->GetId();
        if (GetAttributeRank(id) == rank && IsPropertyAttribute(id) &&
            GetAttributeTag(id) != PropertySetAttributeTag)
            found.push_back(id);
    }
    return found;
}

PropertyValueType ParsePropertyValue(const Bytes& data) {
    Serialization::FlatDeserializer record(data, kHeaderless);
    PropertyValueType value;
    ReadFields(record, value);
    return value;
}

// Parts may come in any order.
void ReadLargeItemPropertyPart(ArchiveApi::AttributeEnumerator& attribute,
                               LargePropertyParts& parts) {
    const uint32_t id = attribute.GetId();
    const Bytes part = ReadAttribute(attribute);
    Bytes& value = parts[GetPropertyNameId(id)];
    const size_t start = GetPropertyPart(id) * kMostResidentSize;
    const size_t end = start + part.size();
    // A part must make the value longer or be full. Say N is the full size: if part 1 with 10
    // bytes comes first, the value has N + 10 bytes, with zeros in front. Part 0 then ends at N,
    // inside the value, and must have all N bytes.
    Common::CheckExpression(end > value.size() || part.size() == kMostResidentSize,
                            "(newPartEnd > data.size()) || (newPartSize == GetMaxPropertySize())");
    if (end > value.size()) value.resize(end);
    std::ranges::copy(part, value.begin() + start);
}

// False for a value that ends early: the rest is in other parts.
bool TryReadPropertyValue(ArchiveApi::AttributeEnumerator& attribute,
                          const PropertyNameEncoder& encoder, PropertyTree& properties) {
    const uint32_t id = attribute.GetId();
    if (GetAttributeTag(id) != PropertyValueAttributeTag || GetPropertyPart(id) != 0) return false;
    // Outside the try: an unknown number throws PropertyNameNotFound, which ends the whole pass
    // over the attributes and is judged in ReadPropertyAttributes.
    const std::string name = encoder.GetPropertyName(GetPropertyNameId(id));
    try {
        properties.insert_or_assign(name, ParsePropertyValue(ReadAttribute(attribute)));
        return true;
    } catch (const Error& error) {
        // Only a value cut short may go on as part 0, for which ReadAttributes has the same
        // attribute read again. Other errors go to the caller.
        if (!error.FindByCode(Messages::EndOfFile.code)) throw;
        Common::TraceErrorAtLevel1(error);
        return false;
    }
}

void ReadAttributes(ArchiveApi::Item& item, uint32_t rank, const PropertyNameEncoder& encoder,
                    PropertyTree& properties, LargePropertyParts& parts) {
    for (const auto attributes = item.EnumAttributes(ATTRIBUTE_RESIDENT); attributes->Next();) {
        const uint32_t id = attributes->GetId();
        if (GetAttributeRank(id) != rank || !IsPropertyAttribute(id)) continue;
        if (GetAttributeTag(id) == PropertySetAttributeTag) {
            properties = ReadWholePropertySet(*attributes);
            return;
        }
        if (!TryReadPropertyValue(*attributes, encoder, properties))
            ReadLargeItemPropertyPart(*attributes, parts);
    }
}

}  // namespace

void WritePropertyAttributes(ArchiveApi::Item& item, uint32_t rank, const PropertyTree& properties,
                             PropertyNameEncoder& encoder) {
    const std::vector<uint32_t> old_ids = FindPropertyAttributes(item, rank);
    for (const auto& [name, value] : properties) {
        const uint16_t name_id = encoder.Encode(name);
        const uint32_t value_id = MakePropertyAttributeId(rank, name_id, PropertyValueAttributeTag);
        const Bytes data = MakeRecord(kHeaderless, [&](auto& to) { WriteFields(to, value); });
        // Checked before anything of this property is reset, so its old value survives the throw.
        // Properties earlier in the loop are written by then. Part numbers begin at 0, hence the +
        // 1.
        if (data.size() > (MaxPartNumber + 1) * kMostResidentSize)
            throw Error(Messages::ItemDataTooBig)
                .With("PropertyName", name)
                .With("PropertySize", data.size());

        // Of a value that had another form, or more parts, some would stay.
        for (const uint32_t id : old_ids)
            if (GetPropertyNameId(id) == name_id) item.ResetAttribute(id, ATTRIBUTE_RESIDENT);
        if (data.size() <= kMostResidentSize) {
            WriteAttribute(item, value_id, data);
            continue;
        }
        std::span<const uint8_t> left(data);
        // With N as kMostResidentSize, 2N + 10 bytes become parts 0 and 1 of N bytes each and part
        // 2 of 10. Only the last can be short, as ReadLargeItemPropertyPart expects.
        for (uint32_t part = 0; !left.empty(); ++part) {
            const size_t size = std::min(left.size(), kMostResidentSize);
            WriteAttribute(item,
                           MakePropertyAttributeId(rank, name_id, PropertyPartAttributeTag, part),
                           left.first(size));
            left = left.subspan(size);
        }
    }
}

PropertyTree ReadWholePropertySet(ArchiveApi::AttributeEnumerator& attribute) {
    const Bytes data = ReadAttribute(attribute);
    Serialization::FlatDeserializer record(data, kWithHeader);
    PropertyTree properties;
    ReadFields(record, properties);
    return properties;
}

PropertyTree ReadPropertyAttributes(ArchiveApi::Item& item, uint32_t rank, bool are_main,
                                    const PropertyNameEncoder& encoder) {
    PropertyTree properties;
    LargePropertyParts parts;
    bool has_known_names = true;
    try {
        ReadAttributes(item, rank, encoder, properties, parts);
    } catch (const Error& error) {
        if (!are_main || !error.FindByCode(Messages::PropertyNameNotFound.code)) throw;
        Common::TraceErrorAtLevel4(error);
        has_known_names = false;
    }
    // Parsed only after the pass, as a value needs all its parts. If an unknown name ended the
    // pass early, this still covers the parts found before it.
    for (const auto& [name_id, data] : parts)
        properties.insert_or_assign(encoder.GetPropertyName(name_id), ParsePropertyValue(data));
    // Archive2ItemWriter::Close writes this property as false when an item is finished. Properties
    // that were read only in part must not carry that mark.
    if (!has_known_names) properties.erase(kItemDirtyStateProperty);
    return properties;
}

}  // namespace VizOdiziv
