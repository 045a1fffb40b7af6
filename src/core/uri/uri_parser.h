#pragma once

#include <cstdint>
#include <string>

#include "core/text/utf16.h"

namespace Common {

constexpr uint32_t kNoPort = 0xFFFFFFFF;

// The parts of a URI, unescaped. Absent ones are empty.
struct UriComponents {
    String scheme;  // in lower case, like the host
    String user;
    String host;
    uint32_t port = kNoPort;
    String path;
    String query;
    String fragment;
};

// Splits a URI in UTF-8. The grammar is that of RFC 3986, except that
// - a backslash does what a slash does, but behind "//" one may stand in a user, and several in a
//   password;
// - spaces, "|" and all characters beyond ASCII need no escape;
// - a scheme has two characters or more, "_" among them;
// - a host that begins with four numbers joined by dots is an IPv4 address and ends there, and the
//   only other address is "[]";
// - a password is accepted and dropped, and a port of any length gives its low 32 bits.
// Throws UriIsInvalid, IncorrectUriSymbol (for what stands behind a complete URI), both with the
// reason as "string", and CannotConvertUriText.
UriComponents ParseUriComponents(const std::string& text);

}  // namespace Common
