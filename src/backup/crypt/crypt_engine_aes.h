#pragma once

#include <openssl/evp.h>

#include <array>
#include <span>

#include "backup/crypt/openssl.h"

namespace Crypto {

inline bool IsValidAesKeyLength(size_t length) {
    return length == 16 || length == 24 || length == 32;
}

// AES in CBC mode, without any padding. How a chain begins is decided by who encrypts: encrypt.cpp,
// blob_writer.cpp. One thread at a time.
class CryptEngineAES {
public:
    static constexpr size_t kBlockSize = 16;
    using Block = std::array<uint8_t, kBlockSize>;
    enum Direction { kDecrypt, kEncrypt };

    // The length of the key must be valid.
    CryptEngineAES(std::span<const uint8_t> key, Direction direction);

    // Takes whole blocks; `to` may be `from`. The chain is the cipher block before them, and
    // becomes the last of them.
    Common::Error Process(Block& chain, const uint8_t* from, uint8_t* to, size_t size);

private:
    OpenSslPointer<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free> context_;
    const Direction direction_;
};

}  // namespace Crypto
