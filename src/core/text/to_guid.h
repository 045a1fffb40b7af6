#pragma once

#include "core/common/guid.h"

namespace Common {

// Whether the text is a GUID and nothing else, bare or in braces; each "-" may be a space.
bool IsGuidText(const char* text);

// The GUID that the text is, in either case, with nothing before or behind it. Throws InvalidGuid;
// ParseGuidOrNull is for texts that need not be one.
Guid ToGuid(const std::string& text);
inline Guid ToGuid(const String& text) { return ToGuid(Utf8FromUtf16(text)); }

}  // namespace Common
