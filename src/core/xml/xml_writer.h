#pragma once

#include "core/file/file.h"
#include "core/xml/xml_tag.h"

namespace Common {

enum XmlSaveFlags : unsigned {
    XML_SAVE_INDENT = 1,
    XML_SAVE_BOM = 2,
    XML_SAVE_NO_DECLARATION = 4,
    XML_SAVE_BINARY = 8,  // binary XML; the other flags have no effect then
};

// Writes the document and flushes the file. The file keeps the error when that fails, also for what
// LoadXml could not read back, and may then hold a part. Without a root nothing happens.
void SaveXml(const xml_tag* root, o_file& out, unsigned flags);

// Appends a text as it stands in a document, so that its white space comes back as well: readers
// join what is not escaped. Those of packets (serialization/xml_packet_serializer.h) take "]]>".
enum class XmlPlace { Attribute, Content, Packet };
void EscapeXmlText(std::string& out, std::u16string_view text, XmlPlace place);

}  // namespace Common
