#pragma once

#include <array>
#include <cstdint>
#include <span>

namespace VizOdiziv {

// The MD5-based crypt with the magic "$1$", but for a salt of exactly four bytes of any value and
// a digest that is not encoded as text.
std::array<uint8_t, 16> Md5Crypt(std::span<const uint8_t, 4> salt,
                                 std::span<const uint8_t> password);

}  // namespace VizOdiziv
