#pragma once

namespace Common {

// Closes a descriptor and gives the C library's result. A bad descriptor is a mistake: the next
// time its number may be another thread's file. So it aborts the process, unless the variable
// QUORVAN_SAFE_CLOSE asks for a breakpoint ("break") or for the result alone (any other text).
int SafeClose(int descriptor);

}  // namespace Common
