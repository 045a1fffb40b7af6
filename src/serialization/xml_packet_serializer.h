#pragma once

#include "serialization/serializer.h"

// Records as small XML documents, in which remote calls carry settings:
//
//     EF BB BF <XML_SERIALIZER>fields</XML_SERIALIZER>
//     field     <Name>value</Name>            a node has its fields for a value
//               <Name version="46">value<traits>trait...</traits></Name>
//     trait     <trait  name="Is" type="StringValue">Common::Credentials</trait>
//
// There are no line breaks between elements. Numbers are decimal, a bool is 0 or 1, bytes are
// Base64. Nothing reads packets here.
namespace Serialization {

// The format version has no effect. With a variant other than 0, fields of other variants are left
// out. Secrets that the record does not mark as obscured stand in the packet in the clear.
std::unique_ptr<Serializer> CreateXMLPacketSerializer(uint32_t format_version, uint32_t variant_id);

}  // namespace Serialization
