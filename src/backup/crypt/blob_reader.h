#pragma once

#include <memory>

#include "backup/crypt/key_blob.h"
#include "core/file/file.h"

namespace VizOdiziv {

// Reads a blob that blob_writer.h has written: a cipher block that only starts the chain, then the
// data with its padding. Throws unless the key is one for AES.
std::shared_ptr<Common::i_file> CreateAESDecryptingIFile(std::shared_ptr<Common::i_file> source,
                                                         const Crypto::KeyBlob& key);

}  // namespace VizOdiziv
