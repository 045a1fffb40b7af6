/*
 * Turns property values, sets and buffers into numbered fields of flat records and back, and reads
 * property trees. A value puts its kind ahead of its data, and the kind alone tells the reader
 * which type to read next. Trees and sets begin with a count, which ends the loops that read them.
 */
#include "archive/items/item_encoding.h"

#include "archive/items/messages.h"
#include "serialization/messages.h"

namespace Serialization {
namespace {

using VizOdiziv::PropertySets;
using VizOdiziv::PropertyTree;
using VizOdiziv::PropertyValueType;

// Records hold these numbers, so changing one would make existing data read as another type.
enum class ValueKind : uint8_t {
    Bool = 1,
    Number = 2,
    Text = 3,
    Bytes = 4,
    NarrowText = 5,
    Guid = 6,
};

// Of the types that a value may hold, in their order.
constexpr ValueKind kKinds[] = {ValueKind::Number, ValueKind::Text, ValueKind::Bool,
                                ValueKind::Bytes,  ValueKind::Guid, ValueKind::NarrowText};

PropertyValueType ReadValue(FlatDeserializer& from) {
    const uint8_t kind = from.ReadUInt8(1);
    switch (ValueKind(kind)) {
        case ValueKind::Bool:
            return from.ReadPodMarker9(2);
        case ValueKind::Number:
            return from.ReadUInt64(2);
        case ValueKind::Text:
            return from.ReadWideStringField(2);
        case ValueKind::Bytes:
            return from.ReadBlobField(2);
        case ValueKind::NarrowText:
            return from.ReadStringField(2);
        case ValueKind::Guid:
            return from.ReadGuid(2);
    }
    // The switch has no default, so a number outside 1 to 6 ends up here.
    throw Common::Error(Messages::UnsupportedType, kind);
}

}  // namespace

void WriteFields(FlatSerializer& to, const PropertyValueType& value) {
    // The variant's index picks the entry: a value at index 2 is a Bool and is written as kind 1.
    const ValueKind kind = kKinds[value.index()];
    // The kind must announce the narrow form, as the reader chooses ReadStringField by it. Such a
    // text comes back as a narrow one.
    const bool becomes_narrow = kind == ValueKind::Text && to.GetFlags() & Utf8Strings;
    WriteField(to, 1, becomes_narrow ? ValueKind::NarrowText : kind);
    std::visit(
        [&]<class Value>(const Value& held) {
            if constexpr (std::is_same_v<Value, Common::Guid>)
                to.WriteGuid(2, held);
            else
                WriteField(to, 2, held);
        },
        value);
}

void ReadFields(FlatDeserializer& from, PropertyValueType& value) { value = ReadValue(from); }

void ReadFields(FlatDeserializer& from, PropertyTree& properties) {
    // Filled apart from the tree, so an entry that fails to read leaves the tree as it was.
    PropertyTree::sequence_type entries;
    for (uint64_t left = from.ReadSizeField(); left > 0; --left)
        ReadField(from, 2, entries.emplace_back());
    properties.adopt_sequence(std::move(entries));
}

void WriteFields(FlatSerializer& to, const PropertySets& sets) {
    to.WriteSizeField(sets.size());
    for (const auto& [rank, properties] : sets) {
        to.WriteTag(2);
        WriteField(to, 1, rank);
        // The inner record has the form of an optional: true says that a tree follows.
        to.WriteTag(2);
        WriteField(to, 1, true);
        WriteField(to, 2, properties);
    }
}

// Peers may leave the properties of a rank out.
void ReadFields(FlatDeserializer& from, PropertySets& sets) {
    sets.clear();
    for (uint64_t left = from.ReadSizeField(); left > 0; --left) {
        std::pair<uint32_t, std::optional<PropertyTree>> set;
        ReadField(from, 2, set);
        // A rank sent without properties gets an empty tree, and of a rank sent twice the later
        // one wins.
        sets.insert_or_assign(set.first, std::move(set.second).value_or(PropertyTree()));
    }
}

void WriteFields(FlatSerializer& to, const std::shared_ptr<VizOdiziv::Buffer>& buffer) {
    if (!buffer) throw Common::Error(Messages::BufferMissing);
    to.WriteBlobField(1, buffer->GetData(), buffer->GetDataSize());
}

void ReadFields(FlatDeserializer& from, std::shared_ptr<VizOdiziv::Buffer>& buffer) {
    const auto bytes = from.ReadBlobView(1);
    buffer = VizOdiziv::ToBuffer(bytes.data(), bytes.size());
}

}  // namespace Serialization
