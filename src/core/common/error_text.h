#pragma once

#include "core/common/error.h"

namespace Common {

// The error with all its reasons, for people and logs: a line for each code and message, place and
// parameter.
String ErrorToText(const Error& error);

// Makes an error an argument of Format.
inline String ToUtf16String(const Error& error) { return ErrorToText(error); }

}  // namespace Common
