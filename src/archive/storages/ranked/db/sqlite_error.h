#pragma once

#include "archive/storages/ranked/db/vfs.h"

struct sqlite3;

namespace Data::Sqlite {

// SqliteError with the parameters "code" and "extended_code", and the file system's error as its
// reason. The file system may be null.
Common::Error MakeSqliteError(int result, sqlite3* handle, Vfs* vfs, Common::Here here = {});

// The first SqliteError in the chain of reasons, or success; and its parameter "code".
Common::Error FindSqliteError(const Common::Error& error);
int GetSqliteResultCode(const Common::Error& error);

}  // namespace Data::Sqlite
