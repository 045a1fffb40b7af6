/*
 * Passes file names straight to the general UTF-16 and UTF-8 converters.
 */
#include "core/file/file_name.h"

namespace Common {

std::string ToFileSystemName(const String& name) { return Utf8FromUtf16(name); }
String FromFileSystemName(const char* name) { return Utf16FromUtf8(name); }

}  // namespace Common
