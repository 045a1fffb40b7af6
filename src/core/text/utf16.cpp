#include "core/text/utf16.h"

namespace Common {
namespace {

constexpr bool IsHighSurrogate(uint32_t unit) { return (unit & 0xFC00) == 0xD800; }
constexpr bool IsLowSurrogate(uint32_t unit) { return (unit & 0xFC00) == 0xDC00; }
constexpr bool IsContinuation(uint32_t byte) { return (byte & 0xC0) == 0x80; }

// The number of continuation bytes that a lead byte asks for; -1 for a byte that is no lead.
constexpr int ContinuationsOf(unsigned char lead) {
    if (lead < 0x80) return 0;
    if ((lead & 0xE0) == 0xC0) return 1;
    if ((lead & 0xF0) == 0xE0) return 2;
    if ((lead & 0xF8) == 0xF0) return 3;
    return -1;
}

void AppendContinuations(std::string& out, uint32_t code, int count) {
    while (count-- > 0) out += static_cast<char>(0x80 | ((code >> (6 * count)) & 0x3F));
}

// How many characters at the start are ASCII, the same in both forms: mostly all.
template <class Character>
size_t CountPlain(const Character* text, size_t count) {
    size_t plain = 0;
    while (plain < count && text[plain] > 0 && text[plain] <= 0x7F) ++plain;
    return plain;
}

}  // namespace

bool ConvertUtf16ToUtf8(std::string& out, const char16_t* text, size_t count) {
    const size_t plain = CountPlain(text, count);
    out.assign(text, text + plain);
    for (size_t i = plain; i < count && text[i]; ++i) {
        const uint32_t unit = text[i];
        if (unit <= 0x7F) {
            out += static_cast<char>(unit);
        } else if (unit <= 0x7FF) {
            out += static_cast<char>(0xC0 | (unit >> 6));
            AppendContinuations(out, unit, 1);
        } else if (IsHighSurrogate(unit) && i + 1 < count && IsLowSurrogate(text[i + 1])) {
            const uint32_t code = (((unit & 0x3FF) << 10) | (text[++i] & 0x3FF)) + 0x10000;
            out += static_cast<char>(0xF0 | (code >> 18));
            AppendContinuations(out, code, 3);
        } else {
            out += static_cast<char>(0xE0 | (unit >> 12));
            AppendContinuations(out, unit, 2);
        }
    }
    return true;
}

bool ConvertUtf8ToUtf16(String& out, const char* text, size_t count) {
    constexpr uint32_t kSmallest[] = {0, 0x80, 0x800, 0x10000};  // by the number of continuations
    const size_t plain = CountPlain(text, count);
    out.assign(text, text + plain);
    bool well_formed = true;
    for (size_t i = plain; i < count && text[i]; ++i) {
        const auto lead = static_cast<unsigned char>(text[i]);
        const int continuations = ContinuationsOf(lead);
        uint32_t code = continuations > 0 ? lead & (0x3F >> continuations) : lead;
        int read = 0;
        while (read < continuations && i + read + 1 < count && IsContinuation(text[i + read + 1]))
            code = (code << 6) | (text[i + ++read] & 0x3F);

        if (read != continuations || code > 0x10FFFF) {
            out += u'\uFFFD';  // for the lead alone: what follows is read anew
            well_formed = false;
            continue;
        }
        i += continuations;
        if (code < kSmallest[continuations]) well_formed = false;
        if (code >= 0x10000) {
            out += static_cast<char16_t>(0xD800 | ((code - 0x10000) >> 10));
            out += static_cast<char16_t>(0xDC00 | (code & 0x3FF));
        } else {
            out += static_cast<char16_t>(code);
        }
    }
    return well_formed;
}

std::string Utf8FromUtf16(const char16_t* text) {
    std::string out;
    if (text) ConvertUtf16ToUtf8(out, text);
    return out;
}

String Utf16FromUtf8(const char* text) {
    String out;
    if (text) ConvertUtf8ToUtf16(out, text);
    return out;
}

String AsciiToWide(const char* text) {
    String out;
    while (text && *text) out += static_cast<unsigned char>(*text++);
    return out;
}

std::string WideToAscii(const char16_t* text) {
    std::string out;
    while (text && *text) out += static_cast<char>(*text++);
    return out;
}

}  // namespace Common
