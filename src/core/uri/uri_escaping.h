#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "core/text/utf16.h"

namespace Common {

// What an escaped text keeps as it is besides ASCII letters, digits and "!$'()*,-._|~".
enum UriEscapeFlags : uint32_t {
    kKeepSeparators = 0x1,  // "/" and "\"
    kKeepQuestionMark = 0x2,
    kKeepColon = 0x4,
    kKeepAmpersand = 0x8,
    kKeepEqualsSign = 0x10,
    kKeepPlus = 0x20,
    kKeepAt = 0x40,
    kKeepPercent = 0x80,
    kKeepSemicolon = 0x100,
};

// Writes each byte of the UTF-8 form that may not stay as "%" and two lower-case digits.
String EscapeUri(const String& text, uint32_t flags = 0);

// Decodes the escapes. A "%" with fewer than two bytes behind it stays. Throws BadUriEscape, with
// the "symbol", and CannotConvertUriText, with the bytes as "string", when they are not UTF-8 or
// hold a zero.
String UnescapeUri(const std::string& text);
String UnescapeUri(const String& text);

inline bool IsPathSeparator(char16_t unit) { return unit == u'/' || unit == u'\\'; }

using UriQuery = std::map<String, String>;

enum UriQueryFlags : uint32_t { kLowerCaseKeys = 1 };

// Replaces `values` by those of a query "key1=value1&key2=value2". Values are unescaped, keys are
// not. A key goes on to the next "=", across any "&"; the first value of a key counts; an empty key
// does not. When it throws as UnescapeUri does, the values before the bad one are there.
void ParseUriQuery(const String& query, UriQuery& values, uint32_t flags = 0);

// Writes the query again, in the order of the keys.
String BuildUriQuery(const UriQuery& values);

}  // namespace Common
