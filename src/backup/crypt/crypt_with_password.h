#pragma once

#include <memory>
#include <string_view>

#include "backup/crypt/key_blob.h"
#include "backup/crypt/key_information.h"
#include "core/file/file.h"

namespace VizOdiziv {

// All of these throw. The wrapped file is the given one itself where the key is only a password,
// that is, where nothing is encrypted.

std::shared_ptr<Common::ri_file> WrapForDecrypting(std::shared_ptr<Common::ri_file> source,
                                                   std::u16string_view password,
                                                   const Crypto::KeyInformation& information);

// Takes the key that is given, or else the one that the password gives back from the information,
// or else makes both anew for the algorithm. The encrypted data begins `padding` bytes behind the
// offset in the target; how it must be aligned is told too.
std::shared_ptr<Common::o_file> WrapForEncrypting(std::shared_ptr<Common::o_file> target,
                                                  std::u16string_view password,
                                                  const uint32_t* algorithm, uint64_t offset,
                                                  Crypto::KeyInformation& information,
                                                  uint32_t& padding, uint32_t& alignment,
                                                  Crypto::KeyBlob& key);

Crypto::KeyBlob GetRecoveredKey(std::u16string_view password,
                                const Crypto::KeyInformation& information);

}  // namespace VizOdiziv
