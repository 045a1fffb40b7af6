/*
 * Turns an error and its chain of reasons into text of several lines. ErrorToText walks from the
 * outermost record inwards and has AppendRecord write each one: code and message first, then a
 * line for each known detail of the place and for each parameter. Messages and parameter values
 * pass through Indent, so a line break inside them can't start a line without the margin.
 */
#include "core/common/error_text.h"

#include <cstdio>

#include "core/common/error_record.h"
#include "core/common/messages.h"

namespace Common {
namespace {

String ToHex(uint64_t number) {
    char buffer[32];
    std::snprintf(buffer, sizeof buffer, "0x%llx", static_cast<unsigned long long>(number));
    return AsciiToWide(buffer);
}

void AppendLine(String& text, const String& label, const String& value) {
    text += u"\n| " + Indent(label + u": " + value);
}

String GetText(const ErrorParameter& parameter) {
    if (const auto* number = std::get_if<uint64_t>(&parameter.value)) return ToHex(*number);
    if (const auto* narrow = std::get_if<const char*>(&parameter.value))
        return Utf16FromUtf8(*narrow);
    return std::get<const char16_t*>(parameter.value);
}

// What follows the word "error": the outermost record alone.
void AppendRecord(String& text, const Error& error) {
    text += u" " + ToHex(error.GetCode());
    const String message = error.GetMessage();
    if (!message.empty()) text += u": " + Indent(message);

    const SourceLocation location = error.GetLocation();
    AppendLine(text, Format(Messages::Line), ToHex(location.id));
    // The line number shares a line with the file name, so it is left out too when the file is
    // null.
    if (location.file)
        AppendLine(text, Format(Messages::File),
                   AsciiToWide(location.file) + u":" + ToUtf16String(location.line));
    if (location.function)
        AppendLine(text, Format(Messages::Function), AsciiToWide(location.function));
    // Texts in the parameters belong to the record, which `error` keeps alive during the loop.
    for (const ErrorParameter& parameter : GetParameters(error.GetRecord()))
        AppendLine(text, AsciiToWide(parameter.name.c_str()), GetText(parameter));
}

}  // namespace

String Indent(const String& text) {
    String indented;
    for (size_t i = 0; i < text.size(); ++i) {
        const char16_t unit = text[i];
        const bool is_control = unit < 0x20 || (unit >= 0x7F && unit <= 0x9F);
        // A carriage return alone would let a terminal write over the line.
        const bool ends_line = unit == u'\n' || (unit == u'\r' && text[i + 1] == u'\n');
        // Both units of "\r\n" stay, and the margin follows the "\n": "a\r\nb" becomes "a\r\n| b",
        // while "a\rb" becomes "a?b".
        indented += is_control && !ends_line && unit != u'\t' ? u'?' : unit;
        if (unit == u'\n') indented += u"| ";
    }
    return indented;
}

String ErrorToText(const Error& error) {
    if (!error) return Format(Messages::Success);

    String text = Format(Messages::Error);
    AppendRecord(text, error);
    for (Error reason = error.GetReason(); reason; reason = reason.GetReason()) {
        // A line with the margin alone sets each reason apart from the record before it.
        text += u"\n|\n| " + Format(Messages::ReasonError);
        AppendRecord(text, reason);
    }
    return text;
}

}  // namespace Common
