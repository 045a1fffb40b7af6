#pragma once

#include <array>
#include <span>

#include "backup/crypt/secret.h"

namespace Crypto {

// How a password becomes a key: the one under which that of an archive, which is random, is stored
// (key_information.h). What an entry of the key information holds of it; for new archives
// these are the numbers of EncryptionParameters (genkey.h).
//
//     PBKDF2    logarithm of the iterations | 0 | 0 | 0
//     scrypt    logarithm of N | r | p | 0
using DerivationParameters = std::array<uint8_t, 4>;

// How long it takes; 2^24 are some seconds. 0 for parameters out of bounds.
uint32_t CountRounds(const DerivationParameters& parameters);

// Nothing for parameters out of bounds.
SecretBytes DeriveKey(std::span<const uint8_t> password, std::span<const uint8_t> salt,
                      const DerivationParameters& parameters);

// How older archives derive keys. Key checks use it too.
SecretBytes IteratedSha256(std::span<const uint8_t> text, std::span<const uint8_t> salt);

}  // namespace Crypto
