#pragma once

#include <memory>

#include "backup/crypt/key_blob.h"
#include "backup/crypt/key_information.h"
#include "core/common/error.h"

namespace Crypto {

// Gets a key back from its record, with what its users know or have. How a password becomes a key:
// key_derivation.h.
class RecoverKeyProcessor {
public:
    virtual ~RecoverKeyProcessor() = default;

    bool IsKeyRecovered() const { return !key_.empty(); }
    virtual bool CanUsePassword() const = 0;  // SetPassword could recover the key now
    virtual bool CanUsePrivateKey() const { return false; }  // SetPrivateKey could help now
    virtual uint32_t GetAlgorithm() const { return 0; }      // that of EncryptionParameters

    // WrongPassword when the key stays hidden.
    virtual Common::Error SetPassword(std::u16string_view password) = 0;

    // Takes a PKCS #12 container and its password. Where the certificate protects the password of
    // an archive, not the key, that password is still needed afterwards.
    virtual Common::Error SetPrivateKey(std::span<const uint8_t> container,
                                        std::u16string_view password);

    // The record as it is now: what a private key has opened needs it no more.
    virtual KeyInformation GetKeyInformation() const = 0;
    Common::Error GetRecoveredKey(KeyBlob& key) const;

protected:
    KeyBlob key_;  // empty until it is recovered
};

// Fails for a damaged record.
Common::Error CreateRecoverKeyProcessor(const KeyInformation& record,
                                        std::unique_ptr<RecoverKeyProcessor>& processor);

Common::Error RecoverKey(const KeyInformation& record, std::u16string_view password, KeyBlob& key);

// An encrypted object that tells how to recover its key, and takes it.
class EncryptedObjectOpener {
public:
    virtual ~EncryptedObjectOpener() = default;
    virtual bool IsEncrypted() const = 0;
    virtual Common::Error GetKeyInformation(KeyInformation& record) = 0;
    virtual Common::Error SetRecoveredKey(const KeyBlob& key) = 0;
};

// Recovers the object's key and hands it over; nothing to do for one that is not encrypted.
Common::Error RecoverObjectKey(EncryptedObjectOpener& object, std::u16string_view password);

// Whether a key that was recovered elsewhere can be that of the record. An AES key need only have a
// valid length.
Common::Error ValidateRecoveredKey(const KeyInformation& record, const KeyBlob& key);

}  // namespace Crypto
