#include "core/process/environment.h"

#include <cstdlib>

namespace Common {

String GetEnvironmentVariable(const String& name) {
    const char* value = std::getenv(Utf8FromUtf16(name).c_str());
    String text;
    return value && ConvertUtf8ToUtf16(text, value) ? text : String();
}

}  // namespace Common
