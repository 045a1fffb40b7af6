#pragma once

#include <cstdint>

namespace Common {

// Reports a failed check and lets the program go on. Gives 1, or 0 when reports are turned off or a
// debugger has stopped it. QUORVAN_SAFE_ASSERT, read at the first report, chooses what happens by
// words or by the sum of their numbers in base 16; an unknown word turns reports off.
//
//     log     4   write to QUORVAN_SAFE_ASSERT_LOGFILE ("stdout", "stderr" or the name of a file to
//                 append to) or else to the standard error
//     event   8   call the handler
//     stack  40   add the call stack to both
//     break   1   stop in the debugger when one is attached; so does msgbox, 10
//     abort  20   abort the process at the end
//     debug   2   nothing here
//
// Without the variable it is "log event stack", on the standard error.
int SafeAssertFailed(const char* expression, const char* file, int line);

// Receives every report as level 5 with the identifiers 0 and 27. To be set while the module is
// loaded, before any report.
using SafeAssertHandler = void(int32_t level, uint16_t id1, uint16_t id2, const char* text);
void SetSafeAssertHandler(SafeAssertHandler* handler);

}  // namespace Common

// Reports misuse. The caller must cope with the failed check: nothing stops here.
#define SAFE_ASSERT(expression) \
    ((expression) ? void() : void(::Common::SafeAssertFailed(#expression, __FILE__, __LINE__)))
