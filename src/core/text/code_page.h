#pragma once

#include <cstddef>

#include "core/text/utf16.h"

namespace Common {

// Replaces `out` by the text, which is in the OEM code page of the user's language and ends after
// `size` bytes or at an earlier zero byte. False, with `out` empty, when ICU cannot convert it.
bool OemToUtf16(String& out, const char* text, size_t size);

}  // namespace Common
