#include "core/text/format.h"

#include <cstdio>
#include <cstdlib>

#include "core/common/message_catalogue.h"

namespace Common {
namespace {

template <class Character>
bool IsDigit(Character c) {
    return c >= '0' && c <= '9';
}

// The index that a run of digits names: its first 63 digits, saturating at 64 bits, cut to 32.
template <class Text>
uint32_t ReadIndex(const Text& text, size_t begin, size_t end) {
    const std::string digits(text.begin() + begin, text.begin() + std::min(end, begin + 63));
    return static_cast<uint32_t>(std::strtoull(digits.c_str(), nullptr, 10));
}

template <class Text>
Text ReplacePlaceholders(Text text, const std::vector<Text>& arguments) {
    size_t position = 0;
    while ((position = text.find('{', position)) != Text::npos) {
        const size_t digits = position + 1;
        size_t end = digits;
        while (end < text.size() && IsDigit(text[end])) ++end;
        if (end == digits || end == text.size() || text[end] != '}') {
            position = end;
            continue;
        }
        const uint32_t index = ReadIndex(text, digits, end);
        if (index >= arguments.size()) break;
        text.replace(position, end + 1 - position, arguments[index]);
        position += arguments[index].size();
    }
    return text;
}

}  // namespace

std::string ToString(double value) {
    char buffer[64];
    std::snprintf(buffer, sizeof buffer, "%g", value);
    return buffer;
}

String FormatMessage(String format, const std::vector<String>& arguments) {
    return ReplacePlaceholders(std::move(format), arguments);
}

std::string FormatMessageNarrow(std::string format, const std::vector<std::string>& arguments) {
    return ReplacePlaceholders(std::move(format), arguments);
}

String Format(MessageId format, const std::vector<String>& arguments) {
    return FormatMessage(ToUtf16String(GetMessageText(format)), arguments);
}

}  // namespace Common
