/*
 * Checks key blobs by kind and length, and gives out the AES bytes behind the kind only after that
 * check.
 */
#include "backup/crypt/key_blob.h"

#include "backup/crypt/crypt_engine_aes.h"
#include "backup/error_codes.h"
#include "core/common/error.h"

namespace Crypto {

bool IsValidKeyBlob(const KeyBlob& key) {
    if (key.empty()) return false;
    return key[0] == kAesKey ? IsValidAesKeyLength(key.size() - 1)
                             : key[0] == kPasswordKey || key[0] == kWidePasswordKey;
}

std::span<const uint8_t> GetAesKey(const KeyBlob& key) {
    if (!IsValidKeyBlob(key) || key[0] != kAesKey)
        throw Common::Error(VizOdiziv::kInvalidStreamData);
    // Points into the blob, which must outlive it.
    return std::span(key).subspan(1);
}

}  // namespace Crypto
