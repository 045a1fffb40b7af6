#pragma once

#include "archive/items/item_writer.h"

namespace VizOdiziv {

// Copies the stored properties of an item: the ranks up to 255, and 0x10001. The blobs are written
// anew, so what the last two of these tell of deduplicated blocks stays behind.
void CopyItemProperties(const DataReader& from, DataWriter& to);

// One blob after the other, as it is. When one has to be compressed or encrypted anew for another
// backup is decided in sessions/local/item_copier.cpp.
void CopyBlobs(const DataReader& from, DataWriter& to);

}  // namespace VizOdiziv
