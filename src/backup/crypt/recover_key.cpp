/*
 * Gets a key back from its record with a password or a certificate's private key. The first byte
 * of the record selects the processor: in one the password itself is the key, in the other a list
 * of entries protects an AES key. Both leave the result in key_ as a blob that starts with the
 * same kind byte, and a filled key_ makes the CanUse methods answer no. Code inside throws, and
 * ReturnError turns that into the returned error. RecoverKey runs the whole path for a password,
 * and RecoverObjectKey adds fetching the record and handing over the key.
 */
#include "backup/crypt/recover_key.h"

#include <openssl/evp.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <zlib.h>

#include <algorithm>
#include <cstring>

#include "backup/crypt/crypt_engine_aes.h"
#include "backup/crypt/md5_crypt.h"
#include "backup/messages.h"
#include "core/common/safe_assert.h"

namespace Crypto {
namespace {

using namespace Common;
using Bytes = std::span<const uint8_t>;

constexpr size_t kThumbprintSize = KeyEntry::kThumbprintSize;

// Whether the password itself is the key, and the record only tells if it is right.
bool IsPasswordRecord(const KeyInformation& record) {
    // After the kind byte come 4 bytes of salt and 16 of MD5 digest, 21 in all, or a CRC-32, 5 in
    // all.
    return (record.size() == 21 && record[0] == kPasswordKey) ||
           (record.size() == 5 && record[0] == kWidePasswordKey);
}

// Only for records that IsPasswordRecord accepts: the slices and the memcmp rely on those exact
// sizes. The password must be in the encoding that the record was made from, as nothing is
// converted here.
bool IsRightPassword(const KeyInformation& record, Bytes password) {
    const Bytes stored = Bytes(record).subspan(1);
    if (record[0] == kPasswordKey)
        return std::ranges::equal(VizOdiziv::Md5Crypt(stored.first<4>(), password),
                                  stored.subspan(4));
    // Compared as the number lies in memory, so the record holds it in the machine's byte order.
    // An empty password has the CRC 0.
    const uint32_t crc = crc32_z(0, password.data(), password.size());
    return std::memcmp(stored.data(), &crc, sizeof crc) == 0;
}

class PasswordProcessor final : public RecoverKeyProcessor {
public:
    explicit PasswordProcessor(const KeyInformation& record) : record_(record) {}

    bool CanUsePassword() const override { return !IsKeyRecovered(); }
    Error SetPassword(std::u16string_view password) override;
    KeyInformation GetKeyInformation() const override { return record_; }

private:
    const KeyInformation record_;
};

// The kind goes first, so an AES key of 32 bytes makes a blob of 33. GetAlgorithm and
// ValidateRecoveredKey take the key from behind that byte.
KeyBlob MakeBlob(uint8_t kind, Bytes key) {
    KeyBlob blob{kind};
    blob.insert(blob.end(), key.begin(), key.end());
    return blob;
}

Error PasswordProcessor::SetPassword(std::u16string_view password) {
    return ReturnError([&] {
        std::vector<SecretBytes> candidates;
        // The second candidate keeps the low byte of each UTF-16 unit: U+00E9 is C3 A9 in the
        // first and E9 in the second. For plain ASCII both are the same.
        if (record_[0] == kPasswordKey) {
            // Some were stored from texts of one byte a character.
            candidates = {Utf8FromPassword(password), {password.begin(), password.end()}};
        } else {
            // Two bytes a unit and no closing zero: "ab" is 61 00 62 00 on a little-endian
            // machine.
            const auto* const bytes = reinterpret_cast<const uint8_t*>(password.data());
            candidates = {{bytes, bytes + password.size() * sizeof(char16_t)}};
        }
        const auto right = std::ranges::find_if(
            candidates, [&](const SecretBytes& text) { return IsRightPassword(record_, text); });
        if (right == candidates.end()) throw Error(Messages::WrongPassword);
        // The key is the candidate that matched, not the text as typed, so ValidateRecoveredKey
        // can later check the same bytes again. A wrong password leaves key_ untouched.
        key_ = MakeBlob(record_[0], *right);
    });
}

// For AES keys.
class CryptProcessor final : public RecoverKeyProcessor {
public:
    explicit CryptProcessor(std::vector<KeyEntry> entries) : entries_(std::move(entries)) {}

    bool CanUsePassword() const override;
    bool CanUsePrivateKey() const override;
    uint32_t GetAlgorithm() const override;
    Error SetPassword(std::u16string_view password) override;
    Error SetPrivateKey(Bytes container, std::u16string_view password) override;
    KeyInformation GetKeyInformation() const override { return WriteKeyEntries(entries_); }

private:
    std::vector<KeyEntry> entries_;
};

bool IsKeyCheck(const KeyEntry& entry) {
    return entry.type == KeyEntry::kKeyCheck && entry.data.size() == KeyEntry::kKeyCheckSize;
}

// The type without its certificate bit tells what the private key opens: 0 is the AES key itself,
// the others an entry that still needs a password. An entry that never had the bit is refused
// because removing it changes nothing. The data must go beyond the thumbprint, or there would be
// no cipher text behind it.
bool IsForCertificate(const KeyEntry& entry) {
    const int inner = entry.type & ~KeyEntry::kCertificate;
    return entry.type != inner && entry.data.size() > kThumbprintSize &&
           (inner == 0 || inner == KeyEntry::kOldPassword || inner == KeyEntry::kPassword);
}

// A password entry alone is not enough: SetPassword accepts a key only when a key check confirms
// it.
bool CryptProcessor::CanUsePassword() const {
    return !IsKeyRecovered() && std::ranges::any_of(entries_, HasPasswordForm) &&
           std::ranges::any_of(entries_, IsKeyCheck);
}

bool CryptProcessor::CanUsePrivateKey() const {
    return !IsKeyRecovered() && std::ranges::any_of(entries_, IsForCertificate);
}

// Works the number out from the key length without the kind byte: 16, 24 and 32 bytes give 1, 2
// and 3. Ask only after the key is recovered.
uint32_t CryptProcessor::GetAlgorithm() const {
    if (IsKeyRecovered()) return uint32_t((key_.size() - 1) / 8 - 1);
    SAFE_ASSERT(!"AES key length is unknown");
    return 1;
}

Error CryptProcessor::SetPassword(std::u16string_view password) {
    return ReturnError([&] {
        const SecretBytes text = Utf8FromPassword(password);
        const auto check = std::ranges::find_if(entries_, IsKeyCheck);
        if (check == entries_.end()) throw Error(Messages::WrongPassword);
        // The cheapest first: others may have been added to keep whoever knows the password busy.
        std::vector<KeyEntry> entries = entries_;
        // Sorts a copy, so that entries_ keeps its order for GetKeyInformation. Entries with equal
        // rounds stay in the order of the record.
        std::ranges::stable_sort(entries, {},
                                 [](const KeyEntry& entry) { return CountRounds(entry); });
        for (const KeyEntry& entry : entries) {
            const SecretBytes key = UnprotectKey(entry, text);
            // A failure here does not end the search, since a later entry may be the one this
            // password opens.
            if (key.empty() || !PassesKeyCheck(*check, key)) continue;
            key_ = MakeBlob(kAesKey, key);
            return;
        }
        throw Error(Messages::WrongPassword);
    });
}

struct PrivateKey {
    OpenSslPointer<EVP_PKEY, EVP_PKEY_free> key;
    std::array<uint8_t, kThumbprintSize> thumbprint;
};

// Gives the private key together with the SHA-1 thumbprint of its certificate, by which
// SetPrivateKey finds the entries meant for it. A container that lacks either one is refused, as
// is a wrong container password, with the same error.
PrivateKey OpenContainer(Bytes container, std::u16string_view password) {
    // Older tools make containers with ciphers that OpenSSL keeps apart.
    const OpenSslPointer<OSSL_PROVIDER, OSSL_PROVIDER_unload> legacy(
        OSSL_PROVIDER_try_load(nullptr, "legacy", 1));

    // d2i_PKCS12 advances the pointer it is given, so it gets a variable of its own. Data it can't
    // read gives null, which is_open takes into account.
    const uint8_t* start = container.data();
    const OpenSslPointer<PKCS12, PKCS12_free> parsed(
        d2i_PKCS12(nullptr, &start, long(container.size())));
    SecretBytes text = Utf8FromPassword(password);
    // PKCS12_parse takes a C string, and the vector has no closing zero of its own.
    text.push_back(0);
    EVP_PKEY* key = nullptr;
    X509* certificate = nullptr;
    const bool is_open = parsed && PKCS12_parse(parsed.get(), reinterpret_cast<char*>(text.data()),
                                                &key, &certificate, nullptr);
    // Both objects get their owners before the check, so that a throw frees whichever of them was
    // there.
    PrivateKey result{OpenSslPointer<EVP_PKEY, EVP_PKEY_free>(key), {}};
    const OpenSslPointer<X509, X509_free> owned(certificate);
    if (!is_open || !key || !certificate ||
        X509_digest(certificate, EVP_sha1(), result.thumbprint.data(), nullptr) <= 0)
        throw Error(Messages::FileCorrupted);
    return result;
}

// Nothing when the key does not fit.
SecretBytes DecryptWithPrivateKey(EVP_PKEY_CTX* context, Bytes cipher) {
    // The first call only asks for room, the second stores the length really written. A 2048-bit
    // RSA key asks for 256 bytes, of which an AES key may fill 32; without the resize the rest
    // would count as part of it.
    size_t size = 0;
    if (EVP_PKEY_decrypt(context, nullptr, &size, cipher.data(), cipher.size()) <= 0) return {};
    SecretBytes plain(size);
    if (EVP_PKEY_decrypt(context, plain.data(), &size, cipher.data(), cipher.size()) <= 0)
        return {};
    plain.resize(size);
    return plain;
}

// Ends in one of two ways: with the key in key_, or with one entry changed so that a password is
// the next step. Both return no error, so callers must ask IsKeyRecovered to tell them apart.
Error CryptProcessor::SetPrivateKey(Bytes container, std::u16string_view password) {
    return ReturnError([&] {
        const PrivateKey owner = OpenContainer(container, password);
        const OpenSslPointer<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(
            EVP_PKEY_CTX_new(owner.key.get(), nullptr));
        if (!context || EVP_PKEY_decrypt_init(context.get()) <= 0)
            throw Error(Messages::FileCorrupted);

        for (KeyEntry& entry : entries_) {
            const Bytes data = entry.data;
            if (!IsForCertificate(entry) ||
                !std::ranges::equal(data.first(kThumbprintSize), owner.thumbprint))
                continue;
            const SecretBytes plain =
                DecryptWithPrivateKey(context.get(), data.subspan(kThumbprintSize));
            // An entry that doesn't decrypt arrives here as empty and is passed over, as another
            // may carry the same thumbprint.
            if (plain.empty() || plain.size() % 4 != 0) continue;
            if (entry.type != KeyEntry::kCertificate) {
                // The opened content takes the place of the wrapped one, and the type loses its
                // certificate bit. GetKeyInformation then writes the entry in this form. The view
                // in data refers to the replaced bytes, so it must not be used after the
                // assignment.
                entry.type &= ~KeyEntry::kCertificate;
                entry.data.assign(plain.begin(), plain.end());
                return;
            }
            if (!IsValidAesKeyLength(plain.size())) continue;
            key_ = MakeBlob(kAesKey, plain);
            return;
        }
        throw Error(Messages::WrongPassword);
    });
}

std::unique_ptr<RecoverKeyProcessor> MakeProcessor(const KeyInformation& record) {
    if (IsPasswordRecord(record)) return std::make_unique<PasswordProcessor>(record);
    std::vector<KeyEntry> entries;
    // The test for an empty record must stay ahead of the one that reads its first byte.
    if (record.empty() || record[0] != kAesKey || !ReadKeyEntries(record, entries) ||
        TakesTooLong(entries))
        throw Error(Messages::FileCorrupted);
    return std::make_unique<CryptProcessor>(std::move(entries));
}

}  // namespace

Error RecoverKeyProcessor::SetPrivateKey(Bytes, std::u16string_view) {
    return Error(Messages::NotSupported);
}

Error RecoverKeyProcessor::GetRecoveredKey(KeyBlob& key) const {
    if (!IsKeyRecovered()) return Error(Messages::NotSupported);
    key = key_;
    return {};
}

// The old processor goes first, so after a failure the caller holds null and not one for another
// record.
Error CreateRecoverKeyProcessor(const KeyInformation& record,
                                std::unique_ptr<RecoverKeyProcessor>& processor) {
    processor.reset();
    return ReturnError([&] { processor = MakeProcessor(record); });
}

// A record that only a certificate can open ends with NotSupported, which callers can tell from
// WrongPassword. The key is written only on success.
Error RecoverKey(const KeyInformation& record, std::u16string_view password, KeyBlob& key) {
    std::unique_ptr<RecoverKeyProcessor> processor;
    if (Error error = CreateRecoverKeyProcessor(record, processor)) return error;
    if (!processor->CanUsePassword()) return Error(Messages::NotSupported);
    if (Error error = processor->SetPassword(password)) return error;
    return processor->GetRecoveredKey(key);
}

Error RecoverObjectKey(EncryptedObjectOpener& object, std::u16string_view password) {
    if (!object.IsEncrypted()) return {};
    KeyInformation record;
    if (Error error = object.GetKeyInformation(record)) return error;
    KeyBlob key;
    if (Error error = RecoverKey(record, password, key)) return error;
    return object.SetRecoveredKey(key);
}

Error ValidateRecoveredKey(const KeyInformation& record, const KeyBlob& key) {
    return ReturnError([&] {
        // The blob must be of the same kind as the record, since the checks below read both by
        // that one byte.
        if (record.empty() || !IsValidKeyBlob(key) || record[0] != key[0])
            throw Error(Messages::FileCorrupted);
        if (key[0] == kAesKey) return;
        if (!IsPasswordRecord(record)) throw Error(Messages::FileCorrupted);
        if (!IsRightPassword(record, Bytes(key).subspan(1))) throw Error(Messages::WrongPassword);
    });
}

}  // namespace Crypto
