#pragma once

#include "core/text/utf16.h"

namespace Common {

// The variable's value; empty when it is unset or not valid UTF-8.
String GetEnvironmentVariable(const String& name);

}  // namespace Common
