#pragma once

#include "core/text/utf16.h"

namespace Backup::Utils {

struct TapeSetNameValues {
    Common::String ResourceName;
    Common::String ResourceType;
    Common::String BackupType;
};

// Names a tape set by the user's pattern, such as "[Resource Name] [Date] [%H-%M]": variables, and
// formats of strftime for the local time. There is no escape for a bracket. Throws
// NoClosingBracket, NoOpeningBracket and UnknownTapeSetVariable.
Common::String FormatTapeSetName(const Common::String& pattern, const TapeSetNameValues& values);

}  // namespace Backup::Utils
