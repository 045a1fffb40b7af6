#pragma once

#include <memory>

#include "backup/crypt/key_blob.h"
#include "core/file/file.h"

namespace Crypto {

// Puts a file in front that shows the plain data at the positions where the encrypted data lies.
// Passwords leave the file as it is.
//
// Every block can be read that has another before it, so the first 16 bytes cannot. What lies
// between the chains reads as anything. Several threads may use the reader that PredIoctlRequest
// gives, also beside the file.
Common::Error WrapForDecryption(std::shared_ptr<Common::ri_file>& file, const KeyBlob& key);

}  // namespace Crypto
