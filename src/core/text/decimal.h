#pragma once

#include <cstddef>
#include <cstdint>

#include "core/text/utf16.h"

namespace Common {

// The number at the start of a text, by the rules of strtoull: white space and a sign may precede
// it, what follows is ignored, no digits give 0, too many the largest number. Each unit counts as
// its low byte. A caller with a smaller type keeps the low bits.
uint64_t ParseDecimal(const String& text);

// The same for at most `size` bytes, of which the first 63 count.
uint64_t ParseDecimal(const char* text, size_t size);

}  // namespace Common
