#pragma once

#include "io/streams/stream.h"

namespace VizOdiziv {

// Writes all that is left of the input, read in blocks of at most `block_size` bytes. The output
// stays open.
void CopyStream(InputStream& input, OutputStream& output, uint64_t block_size);

}  // namespace VizOdiziv
