#pragma once

#include "backup/crypt/encrypt.h"

namespace VizOdiziv {

// Encrypts a blob into the target. Flush pads and completes it, and only then is it whole; after
// that nothing more can be written.
std::shared_ptr<Common::o_file> CreateSimpleEncryptingOFile(std::shared_ptr<Common::o_file> target,
                                                            const Crypto::KeyBlob& key);

}  // namespace VizOdiziv
