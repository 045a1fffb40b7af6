#pragma once

#include <memory>
#include <span>

#include "backup/crypt/key_blob.h"
#include "core/file/file.h"
#include "io/buffer.h"

namespace VizOdiziv {

// These throw unless the key is one for AES.

// Encrypts a blob into the target. Flush pads and completes it, and only then is it whole; after
// that nothing more can be written.
std::shared_ptr<Common::o_file> CreateSimpleEncryptingOFile(std::shared_ptr<Common::o_file> target,
                                                            const Crypto::KeyBlob& key);

// A whole blob at once.
std::unique_ptr<Buffer> EncryptBuffer(std::span<const uint8_t> data, const Crypto::KeyBlob& key);

}  // namespace VizOdiziv
