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

// Writes the document and flushes the file; the file keeps the error when it fails. Without a root
// nothing happens.
void SaveXml(const xml_tag* root, o_file& out, unsigned flags);

}  // namespace Common
