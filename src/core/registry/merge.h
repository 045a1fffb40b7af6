#pragma once

#include "core/registry/tag_item.h"

namespace Common::Registry {

// Fills a key with what several writers made of it: the values that were set and the entries that
// were removed in `document`, and all else from the disk, null for nothing. So the last one to save
// a value or its removal wins; one that was only created gives way to what is there.
void MergeXml(const KeyDocument& document, const xml_tag* on_disk, xml_tag& result);

}  // namespace Common::Registry
