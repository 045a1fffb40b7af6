#include "core/text/markup.h"

#include <algorithm>
#include <clocale>
#include <optional>

#include "core/common/safe_assert.h"
#include "core/text/messages.h"
#include "core/text/number_text.h"
#include "core/text/string_utils.h"

namespace Fdisk {

using Common::String;

namespace {

// 0 for what is no number.
uint64_t ToNumber(const String& text) {
    uint64_t number = 0;
    Common::ParseNumberText(number, text, 10);
    return number;
}

// Cuts decimals off, without rounding; with none that should stay, the separator too.
String TruncateDecimals(const String& text, uint64_t count) {
    const String separator = Common::Utf16FromUtf8(std::localeconv()->decimal_point);
    const size_t found = text.find(separator);
    if (found == String::npos) return text;
    if (count == 0) return text.substr(0, found);
    const size_t decimals = found + separator.size();
    return text.substr(0, decimals + std::min<uint64_t>(count, text.size()));
}

String FormatCurrency(const String& value, const String& argument) {
    const uint64_t decimals = ToNumber(argument);
    return decimals ? TruncateDecimals(value, decimals) : value;
}

String FormatBytesize(const String& value, const String& argument) {
    constexpr Common::MessageId kUnits[] = {Messages::SizeBytes, Messages::SizeKilobytes,
                                            Messages::SizeMegabytes, Messages::SizeGigabytes,
                                            Messages::SizeTerabytes};
    double size = ToNumber(value);
    size_t unit = 0;
    for (; size >= 1024 && unit + 1 < std::size(kUnits); ++unit) size /= 1024;
    return TruncateDecimals(Common::Utf16FromUtf8(std::to_string(size)),
                            unit ? ToNumber(argument) : 0) +
           u' ' + Format(kUnits[unit]);
}

// A condition of a choice: "5<" in "5<many".
struct Option {
    String limit, relation, text;

    bool IsFulfilledBy(const String& value) const {
        constexpr uint64_t kEmpty = ~uint64_t{0};
        const uint64_t number = value.empty() ? kEmpty : ToNumber(value);
        const uint64_t compared = limit.empty() ? kEmpty : ToNumber(limit);
        for (const char16_t c : relation)
            if (c == u'<' ? number > compared : c == u'>' ? number < compared : number == compared)
                return true;
        return false;
    }
};

String FormatChoice(const String& value, const String& argument) {
    constexpr char16_t kQuote = u'\uF800', kOrEqual = u'\u2264';
    Option option;
    String* field = &option.limit;
    bool is_quoted = false;
    for (const char16_t c : argument) {
        const bool ends_relation =
            field == &option.relation && c != u'#' && c != u'>' && c != kOrEqual && c != u'|';
        if (ends_relation && !is_quoted) field = &option.text;
        if (c == kQuote) {
            is_quoted = !is_quoted;
        } else if (is_quoted || (field == &option.text && c != u'|')) {
            *field += c;
        } else if (c == u'|' && field != &option.limit) {
            if (option.IsFulfilledBy(value) && !option.text.empty()) return option.text;
            option = {};
            field = &option.limit;
        } else if (c == u'#' || c == u'<' || c == u'>' || c == kOrEqual) {
            field = &option.relation;
            *field += c;
        } else if (c != u' ') {
            *field += c;
        }
    }
    return option.IsFulfilledBy(value) ? option.text : String();
}

// The field behind `position`, up to the "," or "}" that ends it, which `position` moves to. None
// when the text ends first.
std::optional<String> ReadField(const String& text, size_t& position) {
    if (text[position] == u'}') return String();
    const size_t begin = ++position;
    for (int depth = 0; position < text.size(); ++position) {
        const char16_t c = text[position];
        if (depth == 0 && (c == u',' || c == u'}')) return text.substr(begin, position - begin);
        depth += c == u'{' ? 1 : c == u'}' ? -1 : 0;
    }
    return {};
}

}  // namespace

Markup::Markup(String text) : text_(std::move(text)) {
    Register(u"simple", [](const String& value, const String&) { return value; });
    Register(u"choice", FormatChoice);
    Register(u"bytesize", FormatBytesize);
    Register(u"currency", FormatCurrency);
}

void Markup::Register(const String& name, Subformat subformat) {
    subformats_[name] = std::move(subformat);
}

void Markup::Apply(const String& value) {
    const uint32_t index = index_++;
    for (size_t open = text_.find(u'{'); open != String::npos;) {
        size_t end = open;
        const auto number = ReadField(text_, end);
        if (!number) return;
        uint64_t parsed = 0;
        if (!Common::ParseNumberText(parsed, *number, 10) || parsed != index) {
            open = text_.find(u'{', end + 1);
            continue;
        }
        const auto name = ReadField(text_, end);
        const auto argument = name ? ReadField(text_, end) : name;
        const size_t close = text_.find(u'}', end);
        if (!argument || close == String::npos) return;
        const String trimmed = Common::Trim(*name);
        const auto subformat = subformats_.find(trimmed.empty() ? u"simple" : trimmed);
        SAFE_ASSERT(subformat != subformats_.end());
        const String output =
            subformat == subformats_.end() ? String() : subformat->second(value, *argument);
        text_.replace(open, close + 1 - open, output);
        open = text_.find(u'{', open + output.size());
    }
}

}  // namespace Fdisk
