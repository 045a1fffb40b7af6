/*
 * Makes the key of a protected archive and the record that gives it back. GenerateKey first gets a
 * blob from MakeKey, random bytes for AES or the password itself for algorithm 0, and passes it to
 * MakeKeyInformation, which ChangeEncryptionParameters calls alone for a key that exists already.
 * With an AES key, each protector becomes one entry of the record. The helpers throw, and the two
 * public functions run them inside ReturnError to hand back an Error.
 */
#include "backup/crypt/genkey.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

#include "backup/crypt/md5_crypt.h"
#include "backup/crypt/openssl.h"
#include "core/common/random.h"

namespace Crypto {
namespace {

using namespace Common;

// Must stay the 20 bytes of a SHA-1 digest, because X509_digest writes that many into a vector of
// this size.
constexpr size_t kThumbprintSize = KeyEntry::kThumbprintSize;

size_t KeyLengthForAlgorithm(int32_t algorithm) {
    return algorithm >= 1 && algorithm <= 3 ? 8 + 8 * algorithm : 0;
}

const SecretText& GetSinglePassword(const EncryptionParameters& parameters) {
    const auto& protectors = parameters.protectors;
    if (parameters.algorithm != 0 || protectors.size() != 1 || !protectors[0].certificate.empty() ||
        protectors[0].password.empty())
        throw Error(Messages::NotSupported);
    return protectors[0].password;
}

KeyEntry ProtectWithPassword(std::span<const uint8_t> key, const EncryptionParameters& parameters,
                             std::u16string_view password) {
    const SecretBytes text = Utf8FromPassword(password);
    // The other three numbers become 0, and r and p of 0 are what marks PBKDF2 for CountRounds and
    // DeriveKey.
    const DerivationParameters pbkdf2 = {parameters.pbkdf2Exponent};
    const DerivationParameters scrypt = {parameters.scryptLogN, parameters.scryptR,
                                         parameters.scryptP};
    if (parameters.keyDerivation == 0) return ProtectKey(key, text, nullptr);
    if (parameters.keyDerivation == 1) return ProtectKey(key, text, &pbkdf2);
    // Without r and p they would stand for PBKDF2.
    if (parameters.keyDerivation == 2 && parameters.scryptR != 0)
        return ProtectKey(key, text, &scrypt);
    throw Error(Messages::NotSupported);
}

// What only the owner of the certificate can read: the thumbprint, then the data encrypted.
std::vector<uint8_t> EncryptForCertificate(const std::vector<uint8_t>& certificate,
                                           std::span<const uint8_t> data) {
    const uint8_t* start = certificate.data();
    const OpenSslPointer<X509, X509_free> parsed(
        d2i_X509(nullptr, &start, long(certificate.size())));
    // Belongs to the certificate, so it isn't freed here. A certificate that can't be parsed
    // leaves it and the context null, and the test of the context comes first below, before the
    // digest would need the certificate.
    EVP_PKEY* const public_key = parsed ? X509_get0_pubkey(parsed.get()) : nullptr;
    const OpenSslPointer<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(
        public_key ? EVP_PKEY_CTX_new(public_key, nullptr) : nullptr);
    std::vector<uint8_t> result(kThumbprintSize);
    size_t size = 0;
    if (!context || X509_digest(parsed.get(), EVP_sha1(), result.data(), nullptr) <= 0 ||
        EVP_PKEY_encrypt_init(context.get()) <= 0 ||
        EVP_PKEY_encrypt(context.get(), nullptr, &size, data.data(), data.size()) <= 0)
        throw Error(Messages::FileCorrupted);

    result.resize(kThumbprintSize + size);
    if (EVP_PKEY_encrypt(context.get(), result.data() + kThumbprintSize, &size, data.data(),
                         data.size()) <= 0 ||
        size % 4 != 0)
        throw Error(Messages::FileCorrupted);
    // The first call gave only an upper bound, the second the true size, which can be smaller.
    result.resize(kThumbprintSize + size);
    // The length byte of an entry ends at 255, for (255 + 1) * 4 = 1024 bytes. A 4096-bit RSA key
    // gives 20 + 512 = 532 and fits; one of 8192 bits gives 20 + 1024 and doesn't.
    if (result.size() > KeyEntry::kMaxSize) throw Error(Messages::NotSupported);
    return result;
}

KeyInformation ProtectAesKey(const EncryptionParameters& parameters, const KeyBlob& blob) {
    const auto key = std::span(blob).subspan(1);
    // New parameters can't change the algorithm of a key that exists: one of 32 bytes passes only
    // with algorithm 3.
    if (parameters.protectors.empty() || key.size() != KeyLengthForAlgorithm(parameters.algorithm))
        throw Error(Messages::NotSupported);

    std::vector<KeyEntry> entries;
    bool needs_check = false;
    for (const auto& [certificate, password] : parameters.protectors) {
        if (certificate.empty() && password.empty()) throw Error(Messages::NotSupported);
        KeyEntry entry{};
        if (!password.empty()) {
            entry = ProtectWithPassword(key, parameters, password);
            needs_check = true;
        }
        if (!certificate.empty()) {
            // With both given, the certificate encrypts the whole password entry, not the key, so
            // a reader needs the private key first and then the password. The type then holds both
            // bits, such as 8 | 1 = 9.
            entry.data =
                EncryptForCertificate(certificate, password.empty() ? key : std::span(entry.data));
            entry.type |= KeyEntry::kCertificate;
        }
        entries.push_back(std::move(entry));
        // Asked after each entry, so that a long list of protectors stops early instead of
        // deriving a key for every one.
        if (TakesTooLong(entries)) throw Error(Messages::NotSupported);
    }
    // One check serves all passwords, since it is made from the key itself and not from an entry.
    if (needs_check) entries.push_back(MakeKeyCheck(key));
    return WriteKeyEntries(entries);
}

KeyInformation ProtectPassword(const SecretText& password) {
    KeyInformation record(1 + 4);
    record[0] = kPasswordKey;
    const auto salt = std::span(record).subspan<1, 4>();
    GetRandomBytes(salt.data(), salt.size(), false);
    const auto digest = VizOdiziv::Md5Crypt(salt, Utf8FromPassword(password));
    // This may move the record's bytes and leave the salt's span dangling, so the digest has to be
    // computed before.
    record.insert(record.end(), digest.begin(), digest.end());
    return record;
}

KeyInformation MakeKeyInformation(const EncryptionParameters& parameters, const KeyBlob& key) {
    if (!IsValidKeyBlob(key)) throw Error(Messages::FileCorrupted);
    if (key[0] == kAesKey) return ProtectAesKey(parameters, key);
    // The blob gives only the kind here; the digest is that of the password in the parameters.
    if (key[0] == kPasswordKey) return ProtectPassword(GetSinglePassword(parameters));
    throw Error(Messages::NotSupported);
}

KeyBlob MakeKey(const EncryptionParameters& parameters) {
    if (parameters.algorithm == 0) {
        KeyBlob key = Utf8FromPassword(GetSinglePassword(parameters));
        key.insert(key.begin(), kPasswordKey);
        return key;
    }
    const size_t length = KeyLengthForAlgorithm(parameters.algorithm);
    if (length == 0) throw Error(Messages::NotSupported);
    KeyBlob key(1 + length);
    key[0] = kAesKey;
    FillWithRandomBytes(std::span(key).subspan(1));
    return key;
}

}  // namespace

Error GenerateKey(const EncryptionParameters& parameters, KeyBlob& key,
                  KeyInformation& information) {
    return ReturnError([&] {
        KeyBlob made = MakeKey(parameters);
        information = MakeKeyInformation(parameters, made);
        // Comes last, so that a key is handed out only when its record could be made.
        key = std::move(made);
    });
}

Error ChangeEncryptionParameters(const EncryptionParameters& parameters, const KeyBlob& key,
                                 KeyInformation& information) {
    return ReturnError([&] { information = MakeKeyInformation(parameters, key); });
}

}  // namespace Crypto
