#pragma once

#include "archive/items/query/read_session.h"

namespace VizOdiziv {

// The properties of an item as a frame of the view brought them, and its blobs, which it reads
// through the session. It and its streams keep both pointers.
std::unique_ptr<DataReader> CreateSimpleDataReader(uint64_t view,
                                                   std::shared_ptr<const ItemData> item,
                                                   std::shared_ptr<ReadSession> session);

}  // namespace VizOdiziv
