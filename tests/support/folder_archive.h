#pragma once

#include <filesystem>

#include "archive/format/archive.h"
#include "archive/format/units/archive_file.h"

// Brings folders into an archive and back, as plainly as a client can. Each backup is a slice with
// the whole tree; of files that did not change the data is taken over.
namespace ArchiveApi {

// One of the two files of an archive, plain or with the key of a password. A new one is created.
std::shared_ptr<Stream> OpenArchiveFile(const std::filesystem::path& file,
                                        const std::string& password = {});

// Appends a slice, which counts once the archive is saved.
void BackupFolder(Archive& archive, const std::filesystem::path& folder);

// Into an empty folder.
void RestoreSlice(Item& slice, const std::filesystem::path& folder);

// Without those whose backup broke off.
std::vector<std::shared_ptr<Item>> GetSlices(Archive& archive);

}  // namespace ArchiveApi
