#pragma once

#include "archive/items/query/read_session.h"

namespace VizOdiziv {

// The blobs of a frame in their order, from those of one item on.
struct FollowingBlobs {
    std::shared_ptr<const std::vector<BlobName>> Frame;
    size_t First = 0;
};

// The properties of an item as a frame of the view brought them, and its blobs, which it reads
// through the session. It and its streams keep the pointers.
std::unique_ptr<DataReader> CreateSimpleDataReader(uint64_t view,
                                                   std::shared_ptr<const ItemData> item,
                                                   FollowingBlobs blobs,
                                                   std::shared_ptr<ReadSession> session);

}  // namespace VizOdiziv
