/*
 * Runs AES-CBC over whole blocks with OpenSSL's EVP functions. The constructor sets the key once;
 * Process starts from the caller's chain block each time, so one engine can serve separate chains.
 */
#include "backup/crypt/crypt_engine_aes.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace Crypto {
namespace {

// A multiple of the block size, so EVP holds no part of a block between two pieces.
constexpr size_t kMaxPiece = size_t{1} << 30;  // EVP counts in int

// Other lengths end up at AES-256, which reads 32 bytes of key, so the length must be checked
// before.
const EVP_CIPHER* ChooseCipher(size_t key_length) {
    return key_length == 16   ? EVP_aes_128_cbc()
           : key_length == 24 ? EVP_aes_192_cbc()
                              : EVP_aes_256_cbc();
}

}  // namespace

CryptEngineAES::CryptEngineAES(std::span<const uint8_t> key, Direction direction)
    : context_(EVP_CIPHER_CTX_new()), direction_(direction) {
    if (!context_) throw std::bad_alloc();
    // The values of Direction are those that EVP expects: 0 decrypts, 1 encrypts.
    CheckOpenSsl(EVP_CipherInit_ex(context_.get(), ChooseCipher(key.size()), nullptr, key.data(),
                                   nullptr, direction),
                 "EVP_CipherInit_ex");
    // Otherwise EVP would hold back the last block when decrypting.
    EVP_CIPHER_CTX_set_padding(context_.get(), 0);
}

Common::Error CryptEngineAES::Process(Block& chain, const uint8_t* from, uint8_t* to, size_t size) {
    if (size == 0) return {};
    int result =
        EVP_CipherInit_ex(context_.get(), nullptr, nullptr, nullptr, chain.data(), direction_);
    if (result <= 0) return MakeOpenSslError("EVP_CipherInit_ex", result);

    // Decrypting in place overwrites the last cipher block.
    if (direction_ == kDecrypt) std::memcpy(chain.data(), from + size - kBlockSize, kBlockSize);
    for (size_t done = 0; done < size;) {
        const size_t piece = std::min(size - done, kMaxPiece);
        int written;
        result = EVP_CipherUpdate(context_.get(), to + done, &written, from + done, int(piece));
        if (result <= 0) return MakeOpenSslError("EVP_CipherUpdate", result);
        done += piece;
    }
    if (direction_ == kEncrypt) std::memcpy(chain.data(), to + size - kBlockSize, kBlockSize);
    return {};
}

}  // namespace Crypto
