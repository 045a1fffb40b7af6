#pragma once

#include <functional>

#include "archive/items/item_writer.h"

// Blobs that are stored in another form than their users see. All else of an item stays as it is.
// Which form that is tells the backup's "ArchiveSessionInfo": archive/items/archive_session_info.h.
namespace VizOdiziv {

// Used by several threads at once.
class BlobEncoder {
public:
    virtual std::shared_ptr<Buffer> Encode(Buffer& data) const = 0;  // a whole blob

    // A blob that is written piece by piece. The stream closes the stored one within its Close, and
    // only there: what is abandoned must not look complete.
    virtual std::unique_ptr<OutputStream> Encode(std::shared_ptr<OutputStream> stored) const = 0;

    virtual ~BlobEncoder() = default;
};

// For the item and all that is created below it.
std::shared_ptr<ItemWriter> CreateEncodingItemWriter(std::shared_ptr<ItemWriter> writer,
                                                     std::shared_ptr<const BlobEncoder> encoder);

using BlobDecoder = std::function<std::unique_ptr<InputStream>(std::shared_ptr<InputStream>)>;

std::shared_ptr<DataReader> CreateDecodingDataReader(std::shared_ptr<DataReader> reader,
                                                     BlobDecoder decoder);

}  // namespace VizOdiziv
