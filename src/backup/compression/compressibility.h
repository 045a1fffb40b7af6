#pragma once

#include <cstdint>

namespace resizer {

// Guesses quickly how many bytes of a block the repetitions in it would save; counts up to the
// limit, or a little more. From what gain on data is compressed, its callers decide:
// compressing_stream.cpp and zlib_blocks.cpp.
uint64_t EstimateCompressibility(const void* source, uint64_t size, uint64_t limit);

}  // namespace resizer
