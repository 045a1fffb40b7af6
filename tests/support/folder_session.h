#pragma once

#include <filesystem>
#include <functional>

#include "archive/items/open_parameters.h"
#include "archive/sessions/archive_session.h"
#include "tasks/canceller.h"

// Backups of folders, made and restored through sessions as a client does it: several threads read
// and compress files, and files that did not change refer to an earlier backup.
namespace VizOdiziv {

// Opens the archive "site" in an existing folder, with the storage "Archive2" if the mode has
// MODE_FLAG_NEW_FORMAT, else with "SqliteRanked". Other processes may use it at the same time.
std::shared_ptr<ArchiveSession> OpenFolderSession(const std::filesystem::path& archive,
                                                  uint32_t mode,
                                                  const ArchiveOpenParameters& parameters,
                                                  std::shared_ptr<Canceller> canceller);

// The same in an online storage (platform/agent/folder_location.h), only with "Archive2".
std::shared_ptr<ArchiveSession> OpenOnlineFolderSession(const std::filesystem::path& archive,
                                                        uint32_t mode,
                                                        const ArchiveOpenParameters& parameters,
                                                        std::shared_ptr<Canceller> canceller);

// For the backups of an archive, which are compressed with this level of a plan, or not at all, and
// encrypted if there is a password. They read the archive, too. Each call makes another key.
ArchiveOpenParameters MakeFolderParameters(std::optional<uint32_t> compression_level = {},
                                           const Common::String& password = {});

struct FolderBackup {
    int64_t Time = 0;  // taken once the session is open, which may have waited for another backup
    std::optional<int64_t> Previous = {};  // of the same chain, unless references are copied
    size_t Threads = 3;
    std::function<void()> OnFile = {};  // hears of each file before it is written, and may throw
    Common::String Storage = u"SqliteRanked";
};

// The backup counts once the session is closed.
void BackUpFolder(ArchiveSession& session, const std::filesystem::path& folder,
                  const FolderBackup& backup);

// What is there gives way to what has its name in the backup, but for folders, and all else stays.
// Throws ItemNotFound without such a backup; any other error comes once all else is restored.
void RestoreFolder(ArchiveSession& session, int64_t backup_time,
                   const std::filesystem::path& folder);

}  // namespace VizOdiziv
