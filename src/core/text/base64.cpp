#include "core/text/base64.h"

#include <algorithm>
#include <array>

namespace Common {
namespace {

constexpr std::string_view kAlphabet =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

// What a character that is no digit counts as.
constexpr uint8_t kPadding = 64, kSpace = 65, kInvalid = 66;

constexpr auto kMeanings = [] {
    std::array<uint8_t, 128> meanings;
    meanings.fill(kInvalid);
    for (size_t i = 0; i < kAlphabet.size(); ++i) meanings[kAlphabet[i]] = i;
    for (const char c : {'\t', '\n', '\r', ' '}) meanings[c] = kSpace;
    meanings['='] = kPadding;
    return meanings;
}();

template <class Text>
Text Encode(std::span<const uint8_t> bytes) {
    Text text;
    text.reserve(Base64EncodedLength(bytes.size()));
    for (size_t i = 0; i < bytes.size(); i += 3) {
        const size_t count = std::min<size_t>(bytes.size() - i, 3);
        uint32_t group = bytes[i] << 16;
        if (count > 1) group |= bytes[i + 1] << 8;
        if (count > 2) group |= bytes[i + 2];
        for (size_t digit = 0; digit < 4; ++digit)
            text += digit <= count ? kAlphabet[group >> (18 - 6 * digit) & 63] : '=';
    }
    return text;
}

template <class Text>
std::optional<std::vector<uint8_t>> Decode(Text text) {
    std::vector<uint8_t> bytes;
    bytes.reserve(text.size() / 4 * 3);
    uint32_t group = 0;
    int digits = 0, padding = 0;  // of the current group
    for (const auto c : text) {
        const uint8_t meaning = c >= 0 && c < 128 ? kMeanings[c] : kInvalid;
        if (meaning == kSpace) continue;
        if (meaning == kPadding) {
            if (digits < 2 || digits + ++padding > 4) return {};
            continue;
        }
        if (meaning == kInvalid || padding > 0) return {};
        group = group << 6 | meaning;
        if (++digits < 4) continue;
        for (const int shift : {16, 8, 0}) bytes.push_back(group >> shift);
        digits = 0;
    }
    if (digits == 0) return bytes;
    if (digits + padding != 4) return {};
    group <<= 6 * padding;
    bytes.push_back(group >> 16);
    if (digits == 3) bytes.push_back(group >> 8);
    return bytes;
}

}  // namespace

String Base64Encode(std::span<const uint8_t> bytes) { return Encode<String>(bytes); }
std::string Base64EncodeNarrow(std::span<const uint8_t> bytes) {
    return Encode<std::string>(bytes);
}

std::optional<std::vector<uint8_t>> Base64Decode(std::u16string_view text) { return Decode(text); }
std::optional<std::vector<uint8_t>> Base64Decode(std::string_view text) { return Decode(text); }

}  // namespace Common
