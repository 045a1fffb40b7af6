#pragma once

#include "archive/format/item.h"
#include "archive/items/property_name_encoder.h"
#include "archive/items/property_tree.h"

// The properties of an item as attributes.
namespace VizOdiziv {

// Replaces those of the same names. Throws ItemDataTooBig for a value of more than 512 KiB or so,
// and leaves that property as it was.
void WritePropertyAttributes(ArchiveApi::Item& item, uint32_t rank, const PropertyTree& properties,
                             PropertyNameEncoder& encoder);

// Throws PropertyNameNotFound for a name that nobody knows, unless these are the main properties:
// then what stands before it is all there is, and doesn't say that the item is complete.
PropertyTree ReadPropertyAttributes(ArchiveApi::Item& item, uint32_t rank, bool are_main,
                                    const PropertyNameEncoder& encoder);

// The attribute on which the enumerator stands has all properties of a rank.
PropertyTree ReadWholePropertySet(ArchiveApi::AttributeEnumerator& attribute);

}  // namespace VizOdiziv
