#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <type_traits>
#include <vector>

#include "core/common/message_id.h"
#include "core/text/utf16.h"

namespace Common {

// Values as text: numbers in plain decimal (8-bit ones too), bool as "1" or "0", double as "%g".
// A null text is empty. Other types bring a ToString or ToUtf16String in their own namespace.
std::string ToString(double value);
inline std::string ToString(const char* text) { return text ? text : ""; }
inline std::string ToString(const std::string& text) { return text; }
inline std::string ToString(const String& text) { return Utf8FromUtf16(text.c_str()); }

template <class Number>
requires std::integral<Number> || std::is_enum_v<Number> std::string ToString(Number value) {
    if constexpr (std::is_enum_v<Number>)
        return std::to_string(static_cast<std::underlying_type_t<Number>>(value));
    else
        return std::to_string(value);
}

inline const String& ToUtf16String(const String& text) { return text; }
inline String ToUtf16String(const char16_t* text) { return text ? text : u""; }

template <class Value>
requires requires(const Value& value) { ToString(value); }
String ToUtf16String(const Value& value) { return Utf16FromUtf8(ToString(value).c_str()); }

// Replaces "{0}", "{1}" and so on by the argument of that index. An argument is never scanned
// again; the first index without an argument ends the replacing.
String FormatMessage(String format, const std::vector<String>& arguments);
std::string FormatMessageNarrow(std::string format, const std::vector<std::string>& arguments);

// The same for values of any kind that has a text.
template <class... Values>
String Format(const String& format, const Values&... values) {
    return FormatMessage(format, {ToUtf16String(values)...});
}

template <class... Values>
std::string FormatNarrow(const std::string& format, const Values&... values) {
    return FormatMessageNarrow(format, {ToString(values)...});
}

// The same with a catalogue text as the format.
String Format(MessageId format, const std::vector<String>& arguments);

template <class... Values>
String Format(MessageId format, const Values&... values) {
    return Format(format, std::vector<String>{ToUtf16String(values)...});
}

}  // namespace Common
