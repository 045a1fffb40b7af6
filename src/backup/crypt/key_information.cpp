/*
 * Wraps an AES key under passwords and stores the results as entries of a record. ProtectKey
 * derives a wrapping key from the password and a random salt, and UnprotectKey takes the entry
 * apart and repeats the derivation to undo it. A wrong password gives a wrong key and no error, so
 * the result has to go through PassesKeyCheck. WriteKeyEntries closes the record with bytes that
 * fix its CRC-32, which ReadKeyEntries tests before it walks through the entries.
 */
#include "backup/crypt/key_information.h"

#include <zlib.h>

#include <algorithm>

#include "backup/crypt/crypt_engine_aes.h"
#include "backup/crypt/key_blob.h"
#include "core/common/exception.h"
#include "core/common/random.h"
#include "core/file/messages.h"

namespace Crypto {
namespace {

using Common::Error;
using Bytes = std::span<const uint8_t>;
using Block = CryptEngineAES::Block;

constexpr uint8_t kEndOfEntries = 0xFF;
// Kind, type, length, 4 bytes of data and the end mark: a record with one entry of the least size.
constexpr size_t kMinRecordSize = 8;
constexpr size_t kBlockSize = CryptEngineAES::kBlockSize;
constexpr size_t kCheckValueSize = 4;

uint32_t Crc32(const KeyInformation& record) { return crc32_z(0, record.data(), record.size()); }

SecretBytes RunAes(CryptEngineAES::Direction direction, Bytes key, Block chain, Bytes from) {
    SecretBytes to(from.size());
    Common::ThrowIfError(
        CryptEngineAES(key, direction).Process(chain, from.data(), to.data(), from.size()));
    return to;
}

// The salt is as long as the key, so it has at least 16 bytes; of 24 these are the last 16.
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
    // Of 24 bytes this keeps the whole last block and 8 bytes of the one before. The 8 that go can
    // be recovered, because they were combined with the zeros of the filling.
    wrapped.resize(key.size());
    return wrapped;
}

SecretBytes UnwrapKey(Bytes wrapping_key, Bytes salt, Bytes wrapped) {
    SecretBytes cipher(wrapped.begin(), wrapped.end());
    if (const size_t rest = wrapped.size() % kBlockSize; rest != 0) {
        // With a chain of zeros this gives the last plain block XOR the cipher block before it.
        // Where the plain block was filled with zeros, the missing cipher bytes themselves appear.
        const SecretBytes last =
            RunAes(CryptEngineAES::kDecrypt, wrapping_key, {}, wrapped.first(kBlockSize));
        cipher.insert(cipher.end(), last.begin() + rest, last.end());
        // Puts the blocks back in the order of encryption: the completed one first, then the one
        // that was stored in front.
        std::rotate(cipher.begin(), cipher.begin() + kBlockSize, cipher.end());
    }
    SecretBytes key = RunAes(CryptEngineAES::kDecrypt, wrapping_key, GetChain(salt), cipher);
    key.resize(wrapped.size());
    return key;
}

// Of the entry's data: salt, wrapped key, and with a newer type the parameters.
size_t GetKeyLength(const KeyEntry& entry) {
    // A newer entry of 68 bytes gives (68 - 4) / 2 = 32, an older one of 64 gives 32 as well.
    const size_t parameters = entry.type == KeyEntry::kPassword ? sizeof(DerivationParameters) : 0;
    return entry.data.size() < parameters ? 0 : (entry.data.size() - parameters) / 2;
}

DerivationParameters GetParameters(const KeyEntry& entry) {
    DerivationParameters parameters;
    std::ranges::copy(Bytes(entry.data).last(parameters.size()), parameters.begin());
    return parameters;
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
        // 68 bytes are stored as 16 and 1024 as 255. Empty data would wrap round to 255 and make
        // the record unreadable.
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
        // The byte at the end is read next, as a type or the end mark, so it must still be inside
        // the record. On failure the entries read so far stay in the list.
        if (end >= record.size()) return false;
        entries.push_back({record[start], {record.begin() + data, record.begin() + end}});
        start = end;
    }
    return true;
}

KeyEntry ProtectKey(Bytes key, const SecretBytes& password,
                    const DerivationParameters* parameters) {
    // Serves as the salt first; the wrapped key and the parameters are then added behind it, 32 +
    // 32 + 4 = 68 bytes for a key of 32.
    std::vector<uint8_t> data(key.size());
    FillWithRandomBytes(data);
    SecretBytes derived =
        parameters ? DeriveKey(password, data, *parameters) : IteratedSha256(password, data);
    if (derived.empty()) throw Error(Messages::NotSupported);
    // The derivations give 32 bytes; cut to the key's length, they wrap it with AES of the same
    // strength.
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

uint32_t CountRounds(const KeyEntry& entry) {
    constexpr uint32_t kOldRounds = 1000;
    if (!HasPasswordForm(entry)) return 0;
    return entry.type == KeyEntry::kPassword ? CountRounds(GetParameters(entry)) : kOldRounds;
}

bool TakesTooLong(const std::vector<KeyEntry>& entries) {
    // Four entries at the limit of 2^24 rounds still pass, a fifth doesn't. Entries with
    // parameters out of bounds count as 0, since UnprotectKey gives up on them without deriving
    // anything.
    constexpr uint64_t kMostRounds = 1 << 26;
    uint64_t rounds = 0;
    for (const KeyEntry& entry : entries) rounds += CountRounds(entry);
    return rounds > kMostRounds;
}

SecretBytes UnprotectKey(const KeyEntry& entry, const SecretBytes& password) {
    if (!HasPasswordForm(entry)) return {};
    const size_t length = GetKeyLength(entry);
    const Bytes data = entry.data, salt = data.first(length);
    SecretBytes derived;
    if (entry.type == KeyEntry::kPassword) {
        derived = DeriveKey(password, salt, GetParameters(entry));
        // Without this, the resize below would turn the empty result into a key of zeros.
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

// The check must have at least the 16 random bytes, and the key a valid AES length. With 4 bytes
// compared, a wrong key passes about once in 2^32 times.
bool PassesKeyCheck(const KeyEntry& check, Bytes key) {
    const Bytes data = check.data;
    return std::ranges::equal(GetCheckValue(key, data.first(kBlockSize)), data.subspan(kBlockSize));
}

// Throws rather than returning a flag, so that no caller goes on with a buffer that was never
// filled.
void FillWithRandomBytes(std::span<uint8_t> bytes) {
    if (!Common::GetRandomBytes(bytes.data(), uint32_t(bytes.size()), true))
        throw Error(Messages::NotSupported);
}

}  // namespace Crypto
