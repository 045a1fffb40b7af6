#pragma once

#include <span>

#include "backup/compression/compressing_stream.h"
#include "io/buffer.h"

// Streams that lie in memory as a whole: the same as the files beside this one write and read, in
// half the time. Any thread may call these; each keeps some memory for the next call.
namespace VizOdiziv {

// A compressed stream with its checksum.
std::unique_ptr<Buffer> CompressBuffer(std::span<const uint8_t> data, CompressionLevel level,
                                       CompressionMethod method);

// The data of such a stream. Null when the stream isn't whole, when it is damaged, or when it holds
// more than a few MiB: CreateDecompressingIFile tells these apart.
std::unique_ptr<Buffer> TryDecompressBuffer(std::span<const uint8_t> stream);

}  // namespace VizOdiziv
