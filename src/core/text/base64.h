#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/text/utf16.h"

// Base64 of RFC 4648: the standard alphabet, always padded, without line breaks.
namespace Common {

constexpr size_t Base64EncodedLength(size_t bytes) { return (bytes + 2) / 3 * 4; }

String Base64Encode(std::span<const uint8_t> bytes);
std::string Base64EncodeNarrow(std::span<const uint8_t> bytes);

// White space may stand anywhere, and the padding must be there. Nothing for any other text.
std::optional<std::vector<uint8_t>> Base64Decode(std::u16string_view text);
std::optional<std::vector<uint8_t>> Base64Decode(std::string_view text);

}  // namespace Common
