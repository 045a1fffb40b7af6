#pragma once

#include "archive/items/query/read_session.h"
#include "archive/sessions/archive_session.h"

namespace VizOdiziv {

// Walks the results of a selection, which it fetches in frames of so many items, each when the one
// before it is used up. The view stays open as long as the reader, a data reader of one of its
// items or a blob of these is there. Frames of 0 items: FrameSizeZero.
std::unique_ptr<ItemsReader> CreateSimpleItemsReader(std::shared_ptr<ReadSession> session,
                                                     const ItemSelection& selection,
                                                     uint32_t frame_size);

}  // namespace VizOdiziv
