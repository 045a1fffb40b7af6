#pragma once

#include "archive/places/archive_place.h"

// Places whose streams are encrypted files (backup/crypt/encrypted_file.h). To open one without a
// password throws PasswordRequired, and leaves the place beneath as it was.
namespace VizOdiziv {

// Shows what streams that are read hold. Those that are written stay as they are.
std::unique_ptr<ArchivePlace> CreateDecryptingArchivePlace(std::shared_ptr<ArchivePlace> place,
                                                           std::u16string_view password);

// Encrypts what is written, too. From a new stream nothing can be read.
std::unique_ptr<ArchivePlace> CreateEncryptingArchivePlace(std::shared_ptr<ArchivePlace> place,
                                                           std::u16string_view password,
                                                           uint32_t algorithm);

}  // namespace VizOdiziv
