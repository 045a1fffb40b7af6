#pragma once

#include <span>

#include "archive/items/query/item_query.h"
#include "archive/items/query/query_result.h"

namespace VizOdiziv {

struct BlobName {
    uint64_t ItemId;  // in its view
    uint8_t Tag;

    bool operator==(const BlobName&) const = default;
};

// The reading half of an archive session. Views and blobs have handles, never 0, and stay open
// until they are closed; closing one that isn't open does nothing, anything else on it throws.
class ReadSession {
public:
    // Starts the queries. The work is done while frames are read.
    virtual uint64_t OpenView(const ItemSelection& selection) = 0;

    // The next results, at most `count`; none is the end. Fewer are not: what could be read before
    // an error comes first, and the next call throws it.
    virtual std::vector<ItemData> ReadNextFrame(uint64_t view, uint32_t count) = 0;

    // From any thread, also while a frame is read: that one and the next ones throw "Canceled.".
    virtual void CancelView(uint64_t view) = 0;

    virtual void CloseView(uint64_t view) = 0;

    // Tells that the first of the blobs is opened next, and which follow it in the order of the
    // view. A session on another agent reads them ahead for whoever keeps to that order.
    virtual void ExpectBlobs(uint64_t view, std::span<const BlobName> blobs) {
        (void)view, (void)blobs;
    }

    // A blob of an item that the view has given. It stays open when the view is closed.
    virtual uint64_t OpenBlob(uint64_t view, uint64_t item_id, uint8_t tag) = 0;

    // The next bytes, at most `size`; none is the end.
    virtual std::unique_ptr<Buffer> ReadNextBlock(uint64_t blob, uint64_t size) = 0;

    // The bytes at the offset. A sequential read is where ReadNextBlock goes on.
    virtual std::unique_ptr<Buffer> ReadBlock(uint64_t blob, uint64_t offset, uint64_t size,
                                              bool sequential) = 0;

    virtual void CloseBlob(uint64_t blob) = 0;

    virtual ~ReadSession() = default;
};

}  // namespace VizOdiziv
