#pragma once

#include <cstdint>

// The properties of a backup's item that several parts of the program know by name. How its blobs
// are compressed and encrypted tells "ArchiveSessionInfo": archive_session_info.h.
namespace VizOdiziv {

constexpr uint32_t kBackupPropertiesRank = 0;  // where they are, unless something else is said
constexpr uint32_t kClientBackupRank = 258;    // as which clients may ask for that one

constexpr char kSessionIdProperty[] = "SessionId";  // GUID: of the archive session that wrote it
constexpr char kBackupIdProperty[] = "BackupId";    // GUID: for clients
constexpr char kTotalSizeProperty[] = "TotalSize";  // bytes, once the backup is complete

// A number among the options of a storage's root: the version of the archive's items.
constexpr char kDesiredArchiveVersionProperty[] = "DesiredArchiveVersion";

}  // namespace VizOdiziv
