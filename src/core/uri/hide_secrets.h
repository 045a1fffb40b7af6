#pragma once

#include <string>
#include <string_view>

#include "core/text/utf16.h"

namespace Common {

constexpr char kHidden[] = "<hidden>";

// What may be shown of a text with URIs: "smb://<hidden>@server" for "smb://user:password@server".
// Traces get the beginning of a long text, or customers could fill the disk with it. Secrets in
// JSON are hidden in hostdeck/json.cpp, those of units in por/unit_printer.cpp.
std::string HideSecretsInUris(std::string_view text, size_t limit = 1024);
inline String HideSecretsInUris(const String& text, size_t limit = 1024) {
    return Utf16FromUtf8(HideSecretsInUris(Utf8FromUtf16(text), limit));
}

}  // namespace Common
