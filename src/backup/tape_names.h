#pragma once

#include <vector>

#include "core/text/utf16.h"
#include "core/uri/uri.h"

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

// The query and fragment of a tape location, "SERVER\folder\ID\ID#fragment". An ID is whatever has
// the length of a GUID; what is missing is empty. Without a "\" the query is all head.
struct TapeLocationParts {
    Common::String Head, Path, FirstId, Fragment, SecondId;
};

TapeLocationParts SplitTapeLocation(const Common::Uri& location);

}  // namespace Backup::Utils
