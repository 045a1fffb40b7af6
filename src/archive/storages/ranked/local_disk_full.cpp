/*
 * Recognizes a full disk by SQLite's result code or by the error of the file layer, and wraps
 * either just once in an error that names the folder of the copies, with the whole former chain as
 * its reason.
 */
#include "archive/storages/ranked/local_disk_full.h"

#include <sqlite3.h>

#include "archive/storages/ranked/database_copies.h"
#include "archive/storages/ranked/db/sqlite_error.h"
#include "archive/storages/ranked/messages.h"
#include "core/file/messages.h"

namespace VizOdiziv {

using Common::Error;

bool IsSqliteFullError(const Error& error) {
    return Data::Sqlite::GetSqliteResultCode(Data::Sqlite::FindSqliteError(error)) == SQLITE_FULL;
}

Error ProcessSqliteRankedStorageError(const Error& error) {
    const bool is_full = IsSqliteFullError(error) || error.FindByCode(Messages::DiskFull.code);
    if (!is_full || error.FindByCode(Messages::MetadataVolumeFull.code)) return error;
    return Error(Messages::MetadataVolumeFull, GetDatabasesMirrorFolder()).AddReason(error);
}

}  // namespace VizOdiziv
