#pragma once

#include "backup/crypt/genkey.h"
#include "core/file/file.h"

// A file of an archive that is encrypted. Positions are those of the file itself, as in a plain
// one.
//
//     | word | key information | chain: filler, chain-start block, units ... | next chain ... |
//
//     word     0xE0, and the length of the key information
//     chain    begins with each session and after each flush; see docs/stored_streams.md
//
// Units are padded to whole cipher blocks.
namespace ArchiveApi {

// Gives the key of an existing file to whom the first of the protectors belongs: a password, or a
// PKCS #12 container in place of the certificate. FileAccessDenied when it does not open the file,
// CannotOpenFile for damaged information.
Common::Error RecoverEncryptionSettings(const Crypto::EncryptionParameters& parameters,
                                        const Crypto::KeyInformation& information,
                                        Crypto::KeyBlob& key);

// Put a file in front that takes and gives plain data, and answers AgpiIoctlRequest. `data_start`
// is the offset behind the key information. With a key that is only a password, the data beneath is
// plain as well.
//
// The reader answers GdspIoctlRequest, too. The writer closes its chain when it is flushed. When it
// is asked to free space, it keeps the key information and what other blocks need.
Common::Error WrapForDecryption(std::shared_ptr<Common::ri_file>& file, const Crypto::KeyBlob& key,
                                uint64_t data_start);
Common::Error WrapForEncryption(std::shared_ptr<Common::o_file>& file, const Crypto::KeyBlob& key,
                                uint64_t data_start);

}  // namespace ArchiveApi
