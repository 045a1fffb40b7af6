#include "core/text/number_text.h"

#include <algorithm>
#include <charconv>
#include <cinttypes>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "core/text/format.h"

namespace Common {

String DecimalText(uint64_t value, int width, uint32_t options) {
    const int field = options & kSpacesBefore ? width : options & kSpacesAfter ? -width : 0;
    char text[32];
    snprintf(text, sizeof text, "%*" PRIu64, field, value);
    return AsciiToWide(text);
}

String HexadecimalText(uint64_t value, int digits, uint32_t options) {
    const bool capital = options & kCapitalMarks;
    const char* const prefix = options & kPrefix0x  ? capital ? "0X" : "0x"
                               : options & kSuffixH ? "0"
                                                    : "";
    const char* const suffix = !(options & kSuffixH) ? "" : capital ? "H" : "h";
    char text[32];
    snprintf(text, sizeof text, "%s%0*" PRIX64 "%s", prefix, digits, value, suffix);
    return AsciiToWide(text);
}

bool ParseNumberText(uint64_t& value, const String& text, uint8_t base) {
    value = 0;
    const std::string narrow = Utf8FromUtf16(text);
    std::string_view digits = narrow;
    digits.remove_suffix(digits.size() - (digits.find_last_not_of(' ') + 1));
    digits.remove_prefix(std::min(digits.find_first_not_of(' '), digits.size()));
    if (base == 10) {
        const size_t mark = digits.find_first_of("Xx");
        if (digits.ends_with('h') || digits.ends_with('H')) {
            base = 16;
            digits.remove_suffix(1);
        } else if (mark != digits.npos && mark > 0 && digits.find_first_not_of('0') == mark) {
            base = 16;
            digits.remove_prefix(mark + 1);
        }
    }
    const char* const end = digits.data() + digits.size();
    const auto [stop, error] = std::from_chars(digits.data(), end, value, base);
    if (error == std::errc() && stop == end) return true;
    value = 0;
    return false;
}

bool TryParseDecimal(const String& text, uint64_t& value) {
    value = 0;
    return text.find_first_not_of(u"0123456789") == text.npos && ParseNumberText(value, text, 10);
}

bool TryParseDecimal(const std::string& text, uint64_t& value) {
    return TryParseDecimal(String(text.begin(), text.end()), value);
}

uint64_t ParseDecimal(const String& text) {
    return std::strtoull(WideToAscii(text.c_str()).c_str(), nullptr, 10);
}

uint64_t ParseDecimal(const char* text, size_t size) {
    return std::strtoull(std::string(text, strnlen(text, std::min<size_t>(size, 63))).c_str(),
                         nullptr, 10);
}

VersionRecord::VersionRecord(uint32_t major, uint32_t minor, uint32_t build, uint32_t revision)
    : Text(FormatNarrow("{0}.{1}.{2}.{3}", major, minor, build, revision)),
      Major(major),
      Minor(minor),
      Build(build),
      Revision(revision) {}

}  // namespace Common
