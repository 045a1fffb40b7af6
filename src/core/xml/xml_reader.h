#pragma once

#include <cstdint>
#include <memory>

#include "core/file/file.h"
#include "core/xml/xml_tag.h"

namespace Common {

// Replaces `root` by the document in the file, which is XML in UTF-8 or binary XML. False when it
// cannot be read or is no such document; then `root` holds a part of it or nothing. `line` and
// `column`, from 1, tell where reading stopped; columns count bytes, with tabs to multiples of 8.
bool LoadXml(std::unique_ptr<xml_tag>& root, i_file& in, uint32_t& line, uint32_t& column);

}  // namespace Common
