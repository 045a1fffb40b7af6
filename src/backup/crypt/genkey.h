#pragma once

#include "backup/crypt/key_blob.h"
#include "backup/crypt/key_information.h"
#include "core/common/error.h"

namespace Crypto {

// Who may recover a key: whoever knows the password, or has the private key of the certificate, or
// both where both are given.
struct KeyProtector {
    std::vector<uint8_t> certificate;  // X.509 in DER form
    SecretText password;
};

struct EncryptionParameters {
    int32_t algorithm = 1;        // 1, 2, 3: AES with 128, 192, 256 bits; 0: a password alone
    uint32_t keyDerivation = 1;   // 1: PBKDF2 with SHA-256, 2: scrypt, 0: that of older archives
    uint8_t pbkdf2Exponent = 18;  // 2^18 rounds
    uint8_t scryptLogN = 16;
    uint8_t scryptR = 8;
    uint8_t scryptP = 1;
    std::vector<KeyProtector> protectors;
};

// Makes the key of a new archive and the record from which it can be recovered.
Common::Error GenerateKey(const EncryptionParameters& parameters, KeyBlob& key,
                          KeyInformation& information);

// Makes a new record for a key that stays the same, so that no data need be encrypted again.
Common::Error ChangeEncryptionParameters(const EncryptionParameters& parameters, const KeyBlob& key,
                                         KeyInformation& information);

}  // namespace Crypto
