#include "backup/crypt/key_information.h"

#include <openssl/evp.h>
#include <openssl/sha.h>
#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstring>

#include "backup/crypt/crypt_engine_aes.h"
#include "backup/crypt/encrypt.h"
#include "core/common/exception.h"
#include "core/common/random.h"
#include "core/file/messages.h"

namespace Crypto {
namespace {

using Common::Error;
using Bytes = std::span<const uint8_t>;
using Block = CryptEngineAES::Block;

constexpr uint8_t kEndOfEntries = 0xFF;
constexpr size_t kMinRecordSize = 8;
constexpr size_t kBlockSize = CryptEngineAES::kBlockSize;
constexpr size_t kCheckValueSize = 4;

uint32_t Crc32(const KeyInformation& record) { return crc32_z(0, record.data(), record.size()); }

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
        to[i / 2 + i % 2 * r] = x;
    }
}

SecretBytes Scrypt(Bytes password, Bytes salt, size_t n, size_t r, size_t p) {
    const size_t width = 2 * r;
    SecretBytes seed = Pbkdf2HmacSha256(password, salt, 1, p * width * sizeof(SalsaBlock));
    SecretVector<SalsaBlock> table((n + 1) * width), mixed(width);
    for (size_t lane = 0; lane < p; ++lane) {
        uint8_t* const bytes = seed.data() + lane * width * sizeof(SalsaBlock);
        std::memcpy(table.data(), bytes, width * sizeof(SalsaBlock));
        for (size_t i = 0; i < n; ++i) MixBlocks(&table[i * width], &table[(i + 1) * width], r);

        SalsaBlock* const x = &table[n * width];
        for (size_t i = 0; i < n; ++i) {
            const SalsaBlock* const chosen = &table[x[width - 1][0] % n * width];
            for (size_t j = 0; j < width; ++j) Xor(x[j], chosen[j]);
            MixBlocks(x, mixed.data(), r);
            std::copy(mixed.begin(), mixed.end(), x);
        }
        std::memcpy(bytes, x, width * sizeof(SalsaBlock));
    }
    return Pbkdf2HmacSha256(password, seed, 1);
}

// ---- Derivation and wrapping ----

// How older archives derive keys. Key checks use it too.
SecretBytes IteratedSha256(Bytes text, Bytes salt) {
    SecretBytes input(text.begin(), text.end()), digest(SHA256_DIGEST_LENGTH);
    for (int i = 0; i <= 1000; ++i) {
        input.insert(input.end(), salt.begin(), salt.end());
        CheckOpenSsl(SHA256(input.data(), input.size(), digest.data()) != nullptr, "SHA256");
        input = digest;
    }
    return digest;
}

// Nothing for parameters out of bounds.
SecretBytes DeriveKey(Bytes password, Bytes salt, const DerivationParameters& parameters) {
    constexpr int kMaxLogarithm = 24;
    const auto [logarithm, r, p, zero] = parameters;
    if (zero != 0 || logarithm < 1 || logarithm > kMaxLogarithm) return {};
    if (r == 0 && p == 0) return Pbkdf2HmacSha256(password, salt, 1 << logarithm);
    if (r == 0 || p == 0 || r * p > 1 << (kMaxLogarithm - logarithm)) return {};
    return Scrypt(password, salt, size_t{1} << logarithm, r, p);
}

SecretBytes RunAes(CryptEngineAES::Direction direction, Bytes key, Block chain, Bytes from) {
    SecretBytes to(from.size());
    Common::ThrowIfError(
        CryptEngineAES(key, direction).Process(chain, from.data(), to.data(), from.size()));
    return to;
}

Block GetChain(Bytes salt) {
    Block chain;
    std::ranges::copy(salt.last(kBlockSize), chain.begin());
    return chain;
}

// A key of 24 bytes gets a last block filled up with zeros, which comes first, and the other one
// loses as many bytes: the form CS3 of "ciphertext stealing".
SecretBytes WrapKey(Bytes wrapping_key, Bytes salt, Bytes key) {
    SecretBytes plain(key.begin(), key.end());
    plain.resize((key.size() + kBlockSize - 1) / kBlockSize * kBlockSize);
    SecretBytes wrapped = RunAes(CryptEngineAES::kEncrypt, wrapping_key, GetChain(salt), plain);
    if (plain.size() != key.size())
        std::rotate(wrapped.begin(), wrapped.begin() + kBlockSize, wrapped.end());
    wrapped.resize(key.size());
    return wrapped;
}

SecretBytes UnwrapKey(Bytes wrapping_key, Bytes salt, Bytes wrapped) {
    SecretBytes cipher(wrapped.begin(), wrapped.end());
    if (const size_t rest = wrapped.size() % kBlockSize; rest != 0) {
        const SecretBytes last =
            RunAes(CryptEngineAES::kDecrypt, wrapping_key, {}, wrapped.first(kBlockSize));
        cipher.insert(cipher.end(), last.begin() + rest, last.end());
        std::rotate(cipher.begin(), cipher.begin() + kBlockSize, cipher.end());
    }
    SecretBytes key = RunAes(CryptEngineAES::kDecrypt, wrapping_key, GetChain(salt), cipher);
    key.resize(wrapped.size());
    return key;
}

// Of the entry's data: salt, wrapped key, and with a newer type the parameters.
size_t GetKeyLength(const KeyEntry& entry) {
    const size_t parameters = entry.type == KeyEntry::kPassword ? sizeof(DerivationParameters) : 0;
    return entry.data.size() < parameters ? 0 : (entry.data.size() - parameters) / 2;
}

std::array<uint8_t, kCheckValueSize> GetCheckValue(Bytes key, Bytes random) {
    const SecretBytes digest =
        IteratedSha256(RunAes(CryptEngineAES::kEncrypt, key, {}, random), random);
    std::array<uint8_t, kCheckValueSize> value;
    std::copy_n(digest.begin(), value.size(), value.begin());
    return value;
}

}  // namespace

KeyInformation WriteKeyEntries(const std::vector<KeyEntry>& entries) {
    KeyInformation record{kAesKey};
    for (const KeyEntry& entry : entries) {
        record.push_back(entry.type);
        record.push_back(uint8_t(entry.data.size() / 4 - 1));
        record.insert(record.end(), entry.data.begin(), entry.data.end());
    }
    record.push_back(kEndOfEntries);

    // Makes the CRC-32 of the whole record all ones.
    for (uint32_t rest = ~Crc32(record); rest != 0; rest >>= 8) record.push_back(uint8_t(rest));
    return record;
}

bool ReadKeyEntries(const KeyInformation& record, std::vector<KeyEntry>& entries) {
    if (record.size() < kMinRecordSize || Crc32(record) != ~uint32_t{0}) return false;
    entries.clear();
    for (size_t start = 1; record[start] != kEndOfEntries;) {
        if (start + 1 >= record.size()) return false;
        const size_t data = start + 2, end = data + (record[start + 1] + 1) * 4;
        if (end >= record.size()) return false;
        entries.push_back({record[start], {record.begin() + data, record.begin() + end}});
        start = end;
    }
    return true;
}

KeyEntry ProtectKey(Bytes key, const SecretBytes& password,
                    const DerivationParameters* parameters) {
    std::vector<uint8_t> data(key.size());
    FillWithRandomBytes(data);
    SecretBytes derived =
        parameters ? DeriveKey(password, data, *parameters) : IteratedSha256(password, data);
    if (derived.empty()) throw Error(Messages::NotSupported);
    derived.resize(key.size());

    const SecretBytes wrapped = WrapKey(derived, data, key);
    data.insert(data.end(), wrapped.begin(), wrapped.end());
    if (parameters) data.insert(data.end(), parameters->begin(), parameters->end());
    return {parameters ? KeyEntry::kPassword : KeyEntry::kOldPassword, std::move(data)};
}

bool HasPasswordForm(const KeyEntry& entry) {
    return (entry.type == KeyEntry::kPassword || entry.type == KeyEntry::kOldPassword) &&
           IsValidAesKeyLength(GetKeyLength(entry));
}

SecretBytes UnprotectKey(const KeyEntry& entry, const SecretBytes& password) {
    if (!HasPasswordForm(entry)) return {};
    const size_t length = GetKeyLength(entry);
    const Bytes data = entry.data, salt = data.first(length);
    SecretBytes derived;
    if (entry.type == KeyEntry::kPassword) {
        DerivationParameters parameters;
        std::ranges::copy(data.last(parameters.size()), parameters.begin());
        derived = DeriveKey(password, salt, parameters);
        if (derived.empty()) return {};
    } else {
        derived = IteratedSha256(password, salt);
    }
    derived.resize(length);
    return UnwrapKey(derived, salt, data.subspan(length, length));
}

KeyEntry MakeKeyCheck(Bytes key) {
    std::vector<uint8_t> data(kBlockSize);
    FillWithRandomBytes(data);
    const auto value = GetCheckValue(key, data);
    data.insert(data.end(), value.begin(), value.end());
    return {KeyEntry::kKeyCheck, std::move(data)};
}

bool PassesKeyCheck(const KeyEntry& check, Bytes key) {
    const Bytes data = check.data;
    return std::ranges::equal(GetCheckValue(key, data.first(kBlockSize)), data.subspan(kBlockSize));
}

void FillWithRandomBytes(std::span<uint8_t> bytes) {
    if (!Common::GetRandomBytes(bytes.data(), uint32_t(bytes.size()), true))
        throw Error(Messages::NotSupported);
}

}  // namespace Crypto
