/*
 * Turns a password and a salt into 32 bytes of key. DeriveKey asks CountRounds first, so that the
 * parameters are within bounds before they become shifts and table sizes, and then takes PBKDF2 or
 * scrypt. Scrypt itself uses PBKDF2 with one iteration at both ends, to spread the password over
 * its lanes and to condense them. IteratedSha256 stands apart and has a fixed cost.
 */
#include "backup/crypt/key_derivation.h"

#include <openssl/evp.h>
#include <openssl/sha.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "backup/crypt/openssl.h"

namespace Crypto {
namespace {

using Bytes = std::span<const uint8_t>;

SecretBytes Pbkdf2HmacSha256(Bytes password, Bytes salt, int iterations, size_t size = 32) {
    SecretBytes key(size);
    CheckOpenSsl(PKCS5_PBKDF2_HMAC(reinterpret_cast<const char*>(password.data()),
                                   int(password.size()), salt.data(), int(salt.size()), iterations,
                                   EVP_sha256(), int(size), key.data()),
                 "PKCS5_PBKDF2_HMAC");
    return key;
}

// ---- scrypt, as RFC 7914 has it: OpenSSL's refuses r = 1 with an N that records may hold ----

using SalsaBlock = std::array<uint32_t, 16>;

void AddSalsa(SalsaBlock& block) {
    SalsaBlock x = block;
    const auto quarter = [&x](int a, int b, int c, int d) {
        x[b] ^= std::rotl(x[a] + x[d], 7);
        x[c] ^= std::rotl(x[b] + x[a], 9);
        x[d] ^= std::rotl(x[c] + x[b], 13);
        x[a] ^= std::rotl(x[d] + x[c], 18);
    };
    // Each pass does the columns and then the rows, so four passes are the eight rounds of
    // Salsa20/8.
    for (int i = 0; i < 4; ++i) {
        quarter(0, 4, 8, 12), quarter(5, 9, 13, 1), quarter(10, 14, 2, 6), quarter(15, 3, 7, 11);
        quarter(0, 1, 2, 3), quarter(5, 6, 7, 4), quarter(10, 11, 8, 9), quarter(15, 12, 13, 14);
    }
    for (int i = 0; i < 16; ++i) block[i] += x[i];
}

void Xor(SalsaBlock& block, const SalsaBlock& other) {
    for (int i = 0; i < 16; ++i) block[i] ^= other[i];
}

// Both have 2 * r blocks.
void MixBlocks(const SalsaBlock* from, SalsaBlock* to, size_t r) {
    SalsaBlock x = from[2 * r - 1];
    for (size_t i = 0; i < 2 * r; ++i) {
        Xor(x, from[i]);
        AddSalsa(x);
        // Even blocks go to the first half, odd ones to the second: with r = 2, blocks 0, 1, 2, 3
        // land at 0, 2, 1, 3. So the output must not overlap the input, which is why Scrypt mixes
        // into a buffer of its own.
        to[i / 2 + i % 2 * r] = x;
    }
}

SecretBytes Scrypt(Bytes password, Bytes salt, size_t n, size_t r, size_t p) {
    const size_t width = 2 * r;
    SecretBytes seed = Pbkdf2HmacSha256(password, salt, 1, p * width * sizeof(SalsaBlock));
    // Holds n states and behind them the working one. With N = 2^16 and r = 8 a state has 1024
    // bytes and the table some 64 MiB, which the lanes use in turn.
    SecretVector<SalsaBlock> table((n + 1) * width), mixed(width);
    for (size_t lane = 0; lane < p; ++lane) {
        uint8_t* const bytes = seed.data() + lane * width * sizeof(SalsaBlock);
        std::memcpy(table.data(), bytes, width * sizeof(SalsaBlock));
        for (size_t i = 0; i < n; ++i) MixBlocks(&table[i * width], &table[(i + 1) * width], r);

        SalsaBlock* const x = &table[n * width];
        for (size_t i = 0; i < n; ++i) {
            // One 32-bit word is enough to choose a state, as n is a power of two and at most
            // 2^24.
            const SalsaBlock* const chosen = &table[x[width - 1][0] % n * width];
            for (size_t j = 0; j < width; ++j) Xor(x[j], chosen[j]);
            MixBlocks(x, mixed.data(), r);
            std::copy(mixed.begin(), mixed.end(), x);
        }
        std::memcpy(bytes, x, width * sizeof(SalsaBlock));
    }
    return Pbkdf2HmacSha256(password, seed, 1);
}

}  // namespace

SecretBytes IteratedSha256(Bytes text, Bytes salt) {
    SecretBytes input(text.begin(), text.end()), digest(SHA256_DIGEST_LENGTH);
    // Makes 1001 hashes. The text goes only into the first; later ones take the previous digest
    // and the salt.
    for (int i = 0; i <= 1000; ++i) {
        input.insert(input.end(), salt.begin(), salt.end());
        CheckOpenSsl(SHA256(input.data(), input.size(), digest.data()) != nullptr, "SHA256");
        input = digest;
    }
    return digest;
}

uint32_t CountRounds(const DerivationParameters& parameters) {
    constexpr int kMaxLogarithm = 24;
    const auto [logarithm, r, p, zero] = parameters;
    if (zero != 0 || logarithm < 1 || logarithm > kMaxLogarithm) return 0;
    const int factor = r == 0 && p == 0 ? 1 : r * p;
    // Compares before it shifts, so nothing overflows. Logarithm 16 with r = 8 and p = 1 gives 8
    // << 16 = 2^19; with p = 64 the factor 512 exceeds 2^8 and the result is 0. A lone zero in r
    // or p gives 0 too.
    return factor > 1 << (kMaxLogarithm - logarithm) ? 0 : factor << logarithm;
}

SecretBytes DeriveKey(Bytes password, Bytes salt, const DerivationParameters& parameters) {
    if (CountRounds(parameters) == 0) return {};
    const auto [logarithm, r, p, zero] = parameters;
    if (r == 0) return Pbkdf2HmacSha256(password, salt, 1 << logarithm);
    return Scrypt(password, salt, size_t{1} << logarithm, r, p);
}

}  // namespace Crypto
