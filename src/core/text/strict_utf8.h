#pragma once

#include "core/text/utf16.h"

// Decode UTF-8 up to its end or the first zero, and throw where it is ill-formed; surrogates may
// stand in it. The two differ in their errors alone: TextFromUtf8Failed and Utf8ToUcs2Failed.
// The other way Utf8FromUtf16 serves, which cannot fail.
namespace Common {
String ConvertFromUtf8(const std::string& text);
}
namespace VizOdiziv {
Common::String ConvertFromUtf8(const std::string& text);
}
