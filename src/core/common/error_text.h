#pragma once

#include "core/common/error.h"

namespace Common {

// The error with all its reasons, for people and logs: a line for each code and message, place and
// parameter.
String ErrorToText(const Error& error);

// Puts the further lines of a text behind a margin, "| ", so that none of them looks like an event
// of the log, whoever wrote the text. Other control characters but tabs become "?": a terminal that
// shows the log would obey them.
String Indent(const String& text);

// Makes an error an argument of Format.
inline String ToUtf16String(const Error& error) { return ErrorToText(error); }

}  // namespace Common
