#pragma once

#include <map>
#include <mutex>

#include "archive/storages/ranked/database_copies.h"
#include "archive/storages/ranked/db/sqlite_connection.h"

namespace VizOdiziv {

// Whether a database can't be read because of what lies there, and not just now.
bool IsDatabaseDamage(const Common::Error& error);

Common::String GetRankMetaDatabaseName(uint32_t rank);  // "rank_2_meta.sqlite"

// The stream of a bunch's database: "bunch_12_rank_2_meta.sqlite".
Common::String GetRankMetaStreamName(uint64_t bunch, uint32_t rank);

// The databases of one bunch, each attached to the bunch's own connection when it is asked for
// first. That of rank 0 is the storage's main database, which is open already. Any thread may ask.
class RankedDatabaseProvider {
public:
    // Reads them from the streams of the place beneath the file system.
    RankedDatabaseProvider(std::shared_ptr<Data::Sqlite::Vfs> vfs, uint64_t bunch,
                           Data::Database main_database);

    // Writes local copies, and creates those that the place lacks.
    RankedDatabaseProvider(std::shared_ptr<FileMirroringEngine> engine, uint64_t bunch,
                           Data::Database main_database);

    Data::Database GetDatabase(uint32_t rank);

    std::shared_ptr<Data::Connection> GetConnection();

    // Ends the connection, with all that still uses it, and hands written databases over for being
    // stored. From now on only the main database is given.
    void Close();

private:
    const std::shared_ptr<Data::Sqlite::Vfs> vfs_;       // null where databases are written
    const std::shared_ptr<FileMirroringEngine> engine_;  // null where they are only read
    const uint64_t bunch_;
    const Data::Database main_database_;
    std::once_flag is_opened_;
    std::shared_ptr<Data::Connection> connection_;  // null until it is needed

    // Under the connection's lock: who holds that, as in a transaction, may ask for databases.
    std::map<uint32_t, Data::Database> databases_;
    bool is_closed_ = false;
};

}  // namespace VizOdiziv
