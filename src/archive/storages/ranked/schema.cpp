#include "archive/storages/ranked/schema.h"

#include "archive/storages/ranked/db/command.h"

namespace VizOdiziv {
namespace {

// An itemId alone is a row of items in the same database. With an itemRank, or as parentId with a
// parentRank, it is one in the database of that rank.
constexpr const char* kItemTables[] = {
    "CREATE TABLE IF NOT EXISTS {0}.items (itemId INTEGER PRIMARY KEY AUTOINCREMENT,"
    "rank INTEGER NOT NULL,type INTEGER NOT NULL,backupTime INTEGER NOT NULL,name TEXT NOT NULL)",

    // Where the bytes lie in the bunch's stream for blobs of that rank.
    "CREATE TABLE IF NOT EXISTS {0}.blobs (itemId INTEGER NOT NULL REFERENCES items "
    "ON DELETE CASCADE,tag INTEGER NOT NULL,rank INTEGER NOT NULL,position INTEGER NOT NULL,"
    "size INTEGER NOT NULL,PRIMARY KEY (itemId, tag))",

    // Items of any backup that this one shows among its children.
    "CREATE TABLE IF NOT EXISTS {0}.childrenRefs (itemId INTEGER NOT NULL REFERENCES items "
    "ON DELETE CASCADE,name TEXT NOT NULL,fullPath TEXT NOT NULL,backupTime INTEGER NOT NULL)",
    "CREATE INDEX IF NOT EXISTS {0}.childrenRefs_index ON childrenRefs (itemId)",

    // Stands beside the child. The parent's childrenRanks tell which databases to ask.
    "CREATE TABLE IF NOT EXISTS {0}.children (itemId INTEGER PRIMARY KEY REFERENCES items "
    "ON DELETE CASCADE,parentId INTEGER NOT NULL,parentRank INTEGER NOT NULL)",
    "CREATE INDEX IF NOT EXISTS {0}.children_index ON children (parentId, parentRank)",
    "CREATE TABLE IF NOT EXISTS {0}.childrenRanks (itemId INTEGER NOT NULL REFERENCES items "
    "ON DELETE CASCADE,rank INTEGER NOT NULL,PRIMARY KEY (itemId, rank))",

    // The ranks of properties as they were given; the mappings lead to the databases.
    "CREATE TABLE IF NOT EXISTS {0}.attributesRanks (itemId INTEGER NOT NULL REFERENCES items "
    "ON DELETE CASCADE,rank INTEGER NOT NULL,PRIMARY KEY (itemId, rank))",
};

constexpr const char* kAttributesTable =
    "CREATE TABLE IF NOT EXISTS {0}.attributes (itemId INTEGER NOT NULL,itemRank INTEGER NOT NULL,"
    "rank INTEGER NOT NULL,name INTEGER NOT NULL,valueType INTEGER NOT NULL,value BLOB NOT NULL)";
constexpr const char* kAttributesTableWithNames =
    "CREATE TABLE IF NOT EXISTS {0}.attributes (itemId INTEGER NOT NULL,itemRank INTEGER NOT NULL,"
    "rank INTEGER NOT NULL,name TEXT NOT NULL,valueType INTEGER NOT NULL,value BLOB NOT NULL)";

void CreateItemTables(const Data::Database& database) {
    for (const char* const statement : kItemTables) database.ExecuteStatement(statement);
}

void CreateAttributesTable(const Data::Database& database, uint32_t archive_version) {
    database.ExecuteStatement(HasEncodedPropertyNames(archive_version) ? kAttributesTable
                                                                       : kAttributesTableWithNames);
    database.ExecuteStatement(
        "CREATE INDEX IF NOT EXISTS {0}.attributes_index ON attributes (itemId, itemRank)");
}

}  // namespace

void CreateMainItemTables(const Data::Database& main_database) {
    Data::TransactionScope transaction(main_database.GetConnection());
    CreateItemTables(main_database);
    transaction.Commit();
}

void CreateMainArchiveTables(const Data::Database& main_database, uint32_t archive_version) {
    Data::TransactionScope transaction(main_database.GetConnection());
    CreateAttributesTable(main_database, archive_version);
    if (HasEncodedPropertyNames(archive_version)) {
        main_database.ExecuteStatement(
            "CREATE TABLE IF NOT EXISTS {0}.propertyEncoding "
            "(id INTEGER PRIMARY KEY,name TEXT NOT NULL)");
        main_database.ExecuteStatement(
            "CREATE TABLE IF NOT EXISTS {0}.archiveProperties (name TEXT PRIMARY KEY,value BLOB)");
        main_database
            .CreateCommand(
                "INSERT OR IGNORE INTO {0}.archiveProperties VALUES ('ArchiveVersion',?)")
            ->ExecuteNonQuery(archive_version);
    }
    transaction.Commit();
}

void CreateBunchRankTables(RankedDatabaseProvider& databases, uint32_t archive_version) {
    for (uint32_t rank = kFirstDataRank; rank <= kLastDataRank; ++rank) {
        const Data::Database database = databases.GetDatabase(rank);
        Data::TransactionScope transaction(database.GetConnection());
        CreateItemTables(database);
        CreateAttributesTable(database, archive_version);
        transaction.Commit();
    }
}

}  // namespace VizOdiziv
