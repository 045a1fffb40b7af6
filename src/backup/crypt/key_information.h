#pragma once

#include <span>

#include "backup/crypt/key_derivation.h"

namespace Crypto {

// What an archive stores in place of its key: whoever knows a password or has the private key of a
// certificate gets the key back from it. The first byte is the kind of the key.
//
//     kind 0    0 | salt (4) | md5-crypt digest of the password in UTF-8 (16)
//     kind 2    2 | CRC-32 of the password in UTF-16 (4)
//     kind 1    1 | entries | 0xFF | checksum (0 to 4)
//
//     entry     type (1) | length / 4 - 1 (1) | data (length)
//
// docs/stored_streams.md draws the entries.
using KeyInformation = std::vector<uint8_t>;

struct KeyEntry {
    enum Type : uint8_t {
        kCertificate = 1,  // the key, or with one of the passwords that entry, for a certificate
        kOldPassword = 2,
        kKeyCheck = 4,
        kPassword = 8,
    };
    static constexpr size_t kMaxSize = 1024, kKeyCheckSize = 20;
    static constexpr size_t kThumbprintSize = 20;  // of a certificate, before what is encrypted

    uint8_t type;
    std::vector<uint8_t> data;  // 4 to 1024 bytes, a multiple of 4
};

// The record of an AES key.
KeyInformation WriteKeyEntries(const std::vector<KeyEntry>& entries);
bool ReadKeyEntries(const KeyInformation& record, std::vector<KeyEntry>& entries);

// An entry that gives the key for a password, which is in UTF-8. Without parameters it takes the
// derivation of older archives. Throws NotSupported for parameters out of bounds.
KeyEntry ProtectKey(std::span<const uint8_t> key, const SecretBytes& password,
                    const DerivationParameters* parameters);

// The key, which only a check tells from a wrong one; nothing from an entry that can't be used.
SecretBytes UnprotectKey(const KeyEntry& entry, const SecretBytes& password);
bool HasPasswordForm(const KeyEntry& entry);
uint32_t CountRounds(const KeyEntry& entry);  // that it takes to try a password

// Who makes a record could keep its reader busy for days, and nobody can cancel that. So readers
// refuse such a record, and none is made.
bool TakesTooLong(const std::vector<KeyEntry>& entries);

KeyEntry MakeKeyCheck(std::span<const uint8_t> key);
bool PassesKeyCheck(const KeyEntry& check, std::span<const uint8_t> key);

// Random bytes that keys need, or NotSupported.
void FillWithRandomBytes(std::span<uint8_t> bytes);

}  // namespace Crypto
