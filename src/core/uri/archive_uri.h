#pragma once

#include "core/text/utf16.h"

// The URI of an archive place may carry that of an archive behind its last "#":
//
//     bsp://server/place#arl:/machine/archive
namespace Common {

inline bool IsArlUri(const String& text) { return text.starts_with(u"arl:/"); }

// Splits the URI at its last "#" and says whether an archive's URI follows it. Where there is no
// "#", or it is the first or the last character, the parts keep what they hold.
bool SplitArchiveUriFragment(const String& uri, String& before, String& after);

// The archive's URI that the URI carries; without one, the URI itself.
String SelectArchiveUri(const String& uri);

}  // namespace Common
