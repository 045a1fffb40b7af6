#pragma once

#include "backup/crypt/encrypt.h"

namespace VizOdiziv {

// Reads a blob that SimpleEncryptor has written: a cipher block that only starts the chain, then
// the data with its padding. Throws unless the key is one for AES.
std::shared_ptr<Common::i_file> CreateAESDecryptingIFile(std::shared_ptr<Common::i_file> source,
                                                         const Crypto::KeyBlob& key);

}  // namespace VizOdiziv
