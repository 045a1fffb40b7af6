#pragma once

#include <string>

#include "core/text/utf16.h"

namespace Common {

// File names between UTF-16 and the encoding of the file system. A byte that the encoding cannot
// decode travels as U+F800 plus its value and comes back as that byte, so every name survives.
// A text that cannot be converted gives an empty name.
std::string ToFileSystemName(const String& name);
String FromFileSystemName(const char* name);
inline String FromFileSystemName(const std::string& name) {
    return FromFileSystemName(name.c_str());
}

}  // namespace Common
