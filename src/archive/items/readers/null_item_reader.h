#pragma once

#include "archive/items/item_reader.h"

namespace VizOdiziv {

// An item with nothing in it: no name, no properties, no blobs, no children.
std::unique_ptr<ItemReader> CreateNullItemReader();

}  // namespace VizOdiziv
