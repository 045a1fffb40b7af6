#pragma once

#include "core/common/guid.h"

namespace Common {

// The GUID that the text is, in either case, with nothing before or behind it. Throws InvalidGuid;
// ParseGuidOrNull is for texts that need not be one.
Guid ToGuid(const std::string& text);
inline Guid ToGuid(const String& text) { return ToGuid(Utf8FromUtf16(text)); }

}  // namespace Common
