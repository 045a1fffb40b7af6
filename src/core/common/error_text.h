#pragma once

#include "core/common/error.h"

namespace Common {

constexpr int kNoTraceLevel = 255;

// The error with all its reasons, for people and logs: a line for each code and message, place and
// parameter. A trace level and a channel are named with the outermost record.
String ErrorToText(const Error& error, int trace_level = kNoTraceLevel, const String& channel = {});

// Makes an error an argument of Format.
inline String ToUtf16String(const Error& error) { return ErrorToText(error); }

}  // namespace Common
