#pragma once

#include <memory>

#include "backup/crypt/key_blob.h"
#include "core/file/file.h"

namespace Crypto {

// Puts a file in front that encrypts what is written to it. Passwords leave the file as it is.
//
// The data goes into chains. WpadIoctlRequest opens one and FlenIoctlRequest closes it; nothing can
// be written outside a chain, nor flushed inside. docs/stored_streams.md draws the result.
Common::Error WrapForEncryption(std::shared_ptr<Common::o_file>& file, const KeyBlob& key);

}  // namespace Crypto
