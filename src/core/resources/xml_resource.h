#pragma once

#include <string>

#include "core/text/utf16.h"

namespace Common {

// The text that the module's resource.xml gives for a name: the file name of a resource. It stays
// valid for good. A name that is not there is a mistake and gives null.
const String* FindXmlResource(const std::string& name);

}  // namespace Common
