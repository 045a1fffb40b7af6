#pragma once

#include <set>

#include "archive/items/item_storage.h"
#include "archive/places/archive_place.h"
#include "archive/storages/ranked/bunch_provider.h"

// The bunches of a storage, as its main database lists them. A bunch is a chain of backups, with
// databases and blob streams of its own. When a new one begins is decided for all storages, in
// archive/storages/chains.h.
namespace VizOdiziv {

void CreateBunchesTables(const Data::Database& main_database);  // where they are missing

void InsertBunch(const Data::Database& main_database, uint64_t bunch);  // unless it is there
std::set<uint64_t> ReadBunchNumbers(const Data::Database& main_database);

// Widens the times that the bunch covers, and adds to its ranks with blobs.
void UpdateBunchTimes(const Data::Database& main_database, uint64_t bunch, int64_t first,
                      int64_t last);
void AddBlobRanks(const Data::Database& main_database, uint64_t bunch,
                  const std::set<uint32_t>& ranks);
std::set<uint32_t> GetBlobRanks(const Data::Database& main_database, uint64_t bunch);

// A backup, and the bunch that holds it.
struct BackupRecord {
    uint64_t Bunch = 0;
    uint64_t ItemId = 0;  // in the main database
    uint32_t Rank = 0;
    ItemUid Uid;
};

// All backups, in the order in which they were written, which is that of their bunches, too. Those
// that no bunch holds are left out. Where the times don't tell which one does, the bunches are
// asked.
std::vector<BackupRecord> ReadBackups(const Data::Database& main_database, BunchProvider& bunches);

// The ids of a bunch's backups in the main database: no other bunch has one in between.
std::optional<ItemIdRange> FindItemIds(const std::vector<BackupRecord>& all_backups,
                                       uint64_t bunch);

// In the first layout the place names the single main database by this property, and the databases
// of a bunch begin with rank 1.
constexpr char16_t kSqliteRankedMetaProperty[] = u"SqliteRanked.meta";

// The first database of the bunch, without which that counts as deleted.
Common::String GetBunchFileName(ArchivePlace& place, uint64_t bunch);
bool BunchFileExists(ArchivePlace& place, uint64_t bunch);

// Deletes the streams of the bunches, those that are there, and then all that the main database has
// of them; or only the latter. All backups are read before: then the bunches can still be asked.
void DeleteBunches(ArchivePlace& place, const Data::Database& main_database,
                   const std::vector<BackupRecord>& all_backups,
                   const std::vector<uint64_t>& bunches);
void DeleteBunchRecords(const Data::Database& main_database,
                        const std::vector<BackupRecord>& all_backups,
                        const std::vector<uint64_t>& bunches);

}  // namespace VizOdiziv
