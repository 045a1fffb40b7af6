#pragma once

#include "io/pointer_variant.h"
#include "io/streams/stream.h"

// Sequential streams where random access is asked for. Any thread may use the result.
namespace VizOdiziv {

// Reads forwards only, and skips by reading. What lies behind throws StreamOperationNotSupported.
std::shared_ptr<RandomAccessInputStream> CreateRandomAccessInputStreamStub(
    PointerVariant<InputStream> stream);

// Writes at the end only; everything else throws StreamOperationNotSupported. After a write that
// failed, and after Close, it throws ObjectInvalid.
std::shared_ptr<RandomAccessOutputStream> CreateRandomAccessOutputStreamStub(
    PointerVariant<OutputStream> stream);

}  // namespace VizOdiziv
