#pragma once

#include <string>

#include "core/text/utf16.h"

namespace Common {

// File names between UTF-16 and the file system, where they are UTF-8 whatever the locale. A byte
// that is not part of UTF-8 travels as U+F800 plus its value, so every name comes back unchanged.
// A text that no file can have as its name gives an empty one.
std::string ToFileSystemName(const String& text);
String FromFileSystemName(const char* name);
inline String FromFileSystemName(const std::string& name) {
    return FromFileSystemName(name.c_str());
}

}  // namespace Common
