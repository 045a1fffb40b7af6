/*
 * Turns a result of SQLite into an Error that carries its message and codes, and finds that Error
 * again in a chain of reasons.
 */
#include "archive/storages/ranked/db/sqlite_error.h"

#include <sqlite3.h>

#include "archive/storages/ranked/db/messages.h"

namespace Data::Sqlite {

using Common::Error;

Error MakeSqliteError(int result, sqlite3* handle, Vfs* vfs, Common::Here here) {
    // Message and extended code belong to the handle's latest call, so another one in between
    // would change them.
    Error error(Common::RaisedText(Messages::SqliteError, here), sqlite3_errmsg(handle));
    error.With("code", int64_t{result})
        .With("extended_code", int64_t{sqlite3_extended_errcode(handle)});
    if (vfs) error.AddReason(vfs->TakeLastError());
    return error;
}

Error FindSqliteError(const Error& error) { return error.FindByCode(Messages::SqliteError.code); }

int GetSqliteResultCode(const Error& error) {
    return static_cast<int>(error.GetNumberParameter("code"));
}

}  // namespace Data::Sqlite
