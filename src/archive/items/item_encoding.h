#pragma once

#include "archive/items/property_tree.h"
#include "io/buffer.h"
#include "serialization/flat_record.h"

// Makes the properties and blobs of items fields of flat records, as storages keep them and remote
// calls carry them. ItemUid and BlockInfo are fields without it.
//
//     value       1: its kind  2: the value
//     properties  their number, then of each  1: name  2: value
//     sets        their number, then of each  1: rank  2: {1: true  2: properties}
//     buffer      1: its bytes
namespace Serialization {

// With Utf8Strings a UTF-16 text becomes a narrow one.
void WriteFields(FlatSerializer& to, const VizOdiziv::PropertyValueType& value);
void ReadFields(FlatDeserializer& from, VizOdiziv::PropertyValueType& value);

void ReadFields(FlatDeserializer& from, VizOdiziv::PropertyTree& properties);

void WriteFields(FlatSerializer& to, const VizOdiziv::PropertySets& sets);
void ReadFields(FlatDeserializer& from, VizOdiziv::PropertySets& sets);

// Throws BufferMissing for a null pointer.
void WriteFields(FlatSerializer& to, const std::shared_ptr<VizOdiziv::Buffer>& buffer);
void ReadFields(FlatDeserializer& from, std::shared_ptr<VizOdiziv::Buffer>& buffer);

}  // namespace Serialization
