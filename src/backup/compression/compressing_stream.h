#pragma once

#include <memory>

#include "core/file/file.h"

namespace VizOdiziv {

// 0 (nothing is compressed) to 12. archive/items/open_parameters.cpp makes it of what a user
// chooses.
using CompressionLevel = uint32_t;
int GetZlibCompressionLevel(CompressionLevel level);
bool UsesFastZip(CompressionLevel level);  // the fast encoder in place of zlib

// Readers tell them apart by the first bytes: decompressing_file.cpp for streams,
// compressed_buffer.cpp for whole blobs. adaptive_compression.cpp chooses.
enum class CompressionMethod : uint32_t { Deflate = 0, Lz4 = 1 };

// A file that compresses what is written to it into the target; docs/stored_streams.md draws the
// result. Flush completes the compressed stream, and so does the destructor when nothing has
// failed. After that only a file that may be reused takes more: it begins another stream behind the
// first. A stream in which a write has failed is never completed.
std::shared_ptr<Common::o_file> CreateCompressingStream(std::shared_ptr<Common::o_file> target,
                                                        CompressionLevel level, bool has_checksum,
                                                        bool may_be_reused,
                                                        CompressionMethod method);

}  // namespace VizOdiziv
