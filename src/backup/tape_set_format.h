#pragma once

#include <vector>

#include "core/text/utf16.h"

namespace Backup::Utils {

struct TapeSetNameValues {
    Common::String ResourceName;
    Common::String ResourceType;
    Common::String BackupType;
};

// Patterns of users, such as "[Resource Name] [Date] [%H-%M]", consist of texts, variables, and
// formats of strftime for the local time, the date tokens. There is no escape for a bracket.

// Throws NoClosingBracket, NoOpeningBracket and UnknownTapeSetVariable. Adds the date tokens with
// their brackets to the list, if there is one.
void CheckPatternSyntax(const Common::String& pattern,
                        std::vector<Common::String>* date_tokens = nullptr);

// Names a tape set by a pattern, which it checks.
Common::String FormatTapeSetName(const Common::String& pattern, const TapeSetNameValues& values);

}  // namespace Backup::Utils
