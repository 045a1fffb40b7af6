#pragma once

namespace Common {

// Reports a failed check and lets the program go on; QUORVAN_SAFE_ASSERT selects what a report
// does (log, event, stack, break, abort). Gives 1, or 0 when the report is turned off.
int SafeAssertFailed(const char* expression, const char* file, int line);

}  // namespace Common

// Reports misuse. The caller must cope with the failed check: nothing stops here.
#define SAFE_ASSERT(expression) \
    ((expression) ? void() : void(::Common::SafeAssertFailed(#expression, __FILE__, __LINE__)))
