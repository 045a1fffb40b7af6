#pragma once

#include <memory>
#include <string>

#include "core/file/file.h"
#include "core/xml/xml_tag.h"

// Binary XML holds the document of a tree of tags in less space:
//
//     "BXML"   version, 1 or 2   a byte that is 1 and means nothing   the root element
//
//     element, version 1   name   number of attributes, one byte   { name, text }
//                          number of texts   text   { element, text }
//     element, version 2   name   { name, text } 0   text   { element, text } 0
//
//     number   32 bits in groups of 7, the lowest first; all bytes but the last have bit 7 set
//     name     its number in the document; where that first occurs, length and bytes follow.
//              They count from 0; in version 2 from 1.
//     text     length in bytes, then UTF-8. In version 2 the length stands doubled, and an odd one
//              announces data, which trees do not hold.
//
// Version 1 is written, both are read. A text ends before its first zero character.
namespace Common {

// Throws an error for what the format cannot hold.
std::string FormatBinaryXml(const xml_tag& root);

// Reads what follows "BXML", like LoadXml. A file that ends too early keeps that as its error.
bool ReadBinaryXml(std::unique_ptr<xml_tag>& root, i_file& in);

}  // namespace Common
