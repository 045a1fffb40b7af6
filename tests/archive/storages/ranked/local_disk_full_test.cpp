/*
 * Tests how a failure caused by a full local disk is turned into error 0x1630004, which names the
 * folder of the databases and keeps the former error as its reason. Other errors must come back
 * unchanged.
 */
#include "archive/storages/ranked/local_disk_full.h"

#include <gtest/gtest.h>

#include "archive/storages/ranked/database_copies.h"

namespace VizOdiziv {
namespace {

using Common::Error;

Error Sqlite(uint64_t code) { return Error(0x15F0001).With("code", code); }

TEST(StorageError, NamesTheFolderThatIsFull) {
    // Reasons are searched from the top down. Code 13 counts even at the third level, yet not
    // beneath a 19, because the first SQLite error decides; 0x40004 counts beneath one as well.
    const struct {
        const char* what;
        Error error;
        bool is_full;
    } cases[] = {
        {"success", Error(), false},
        {"another failure of SQLite", Error(1).AddReason(Sqlite(19)), false},
        {"a full database", Sqlite(13), true},
        {"further below", Error(1).AddReason(Error(2).AddReason(Sqlite(13))), true},
        {"a full disk", Error(1).AddReason(Error(0x40004)), true},
        {"only the first counts", Sqlite(19).AddReason(Sqlite(13)), false},
        {"a full disk beneath another failure", Sqlite(778).AddReason(Error(0x40004)), true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Error result = ProcessSqliteRankedStorageError(c.error);
        // A result passed in again must not be wrapped twice, though the full disk is still among
        // its reasons.
        const Error again = ProcessSqliteRankedStorageError(result);
        EXPECT_EQ(again.GetRecord(), result.GetRecord());
        if (!c.is_full) {
            EXPECT_EQ(result.GetRecord(), c.error.GetRecord());
            continue;
        }
        EXPECT_EQ(result.GetCode(), 0x1630004u);
        EXPECT_NE(result.GetMessage().find(GetDatabasesMirrorFolder()), Common::String::npos);
        EXPECT_EQ(result.GetReason().GetRecord(), c.error.GetRecord());
    }
}

}  // namespace
}  // namespace VizOdiziv
