#pragma once

#include <string>
#include <string_view>

#include "core/text/utf16.h"

namespace Common {

constexpr char kHidden[] = "<hidden>";

// What may be traced of a text with URIs: "smb://<hidden>@server" for "smb://user:password@server".
// Of a long text only the beginning is, for customers could fill the disk with it. Secrets in JSON
// are hidden in hostdeck/json.cpp, those of units in por/unit_printer.cpp.
std::string HideSecretsInUris(std::string_view text, size_t limit = 1024);
inline String HideSecretsInUris(const String& text, size_t limit = 1024) {
    return Utf16FromUtf8(HideSecretsInUris(Utf8FromUtf16(text), limit));
}

}  // namespace Common
