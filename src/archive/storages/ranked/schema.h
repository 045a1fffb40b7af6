#pragma once

#include <algorithm>

#include "archive/storages/ranked/ranked_database_provider.h"

// Which database of a bunch has what, and their tables. An item's row stands in the database of its
// rank, and its properties in that of theirs.
namespace VizOdiziv {

// Databases 1 to 3 hold the items of a bunch, database 0 the backups themselves.
constexpr uint32_t kFirstDataRank = 1, kLastDataRank = 3;

// The database of an item below a backup, by its rank, and of such an item's properties, by theirs.
constexpr uint32_t RegularItemRankMapping(uint32_t rank) {
    return std::clamp(rank, kFirstDataRank, kLastDataRank);
}

// The database of a backup's own properties. Its row stands in database 0.
constexpr uint32_t SessionItemRankMapping(uint32_t rank) { return std::min(rank, kLastDataRank); }

// From version 3 on properties have numbers for their names; up to then the names themselves.
constexpr bool HasEncodedPropertyNames(uint32_t archive_version) { return archive_version > 2; }

// How the value of a property is stored. Narrow texts become wide ones, and GUIDs bytes: they come
// back as such.
enum class StoredValueType : int32_t {
    OldNumber = 1,  // only read
    Number = 2,
    Text = 3,
    Flag = 4,
    Bytes = 5
};

// These create what is missing, and change nothing that is there.
void CreateMainItemTables(const Data::Database& main_database);
void CreateMainArchiveTables(const Data::Database& main_database, uint32_t archive_version);
void CreateBunchRankTables(RankedDatabaseProvider& databases, uint32_t archive_version);

}  // namespace VizOdiziv
