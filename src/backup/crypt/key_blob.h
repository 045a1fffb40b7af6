#pragma once

#include <span>

#include "backup/crypt/secret.h"

namespace Crypto {

// The key of a protected archive: its kind, then the key itself.
//
//    kind
//    0     a password in UTF-8     ┐ of archives that ask for a password, but are not encrypted;
//    2     a password in UTF-16    ┘ 2 is only read, never made
//    1     an AES key of 16, 24 or 32 bytes
using KeyBlob = SecretBytes;
enum KeyKind : uint8_t { kPasswordKey = 0, kAesKey = 1, kWidePasswordKey = 2 };

bool IsValidKeyBlob(const KeyBlob& key);

// The bytes of an AES key. Throws kInvalidStreamData for others.
std::span<const uint8_t> GetAesKey(const KeyBlob& key);

}  // namespace Crypto
