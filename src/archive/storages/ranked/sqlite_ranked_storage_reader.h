#pragma once

#include "archive/items/item_storage.h"
#include "archive/places/archive_place.h"
#include "archive/storages/chains.h"
#include "archive/storages/ranked/bunch_provider.h"
#include "archive/storages/ranked/bunches.h"
#include "archive/storages/storage_version.h"

// What reading and modifying the storage share.
namespace VizOdiziv {

// The place keeps these for the whole storage.
constexpr char16_t kSqliteRankedChainsProperty[] = u"SqliteRanked.chains";
constexpr char16_t kSqliteRankedEncryptionProperty[] = u"SqliteRanked.encryption";

// Today every bunch has a database of rank 0, and that of the newest one is the main database. In
// layout 1 there is a single one, whose name is a property.
inline const StorageVersion kSqliteRankedVersion{u"SqliteRanked", 2};

uint8_t ReadSqliteRankedVersion(ArchivePlace& place);

// The newest bunch whose database of rank 0 is whole.
LastChains FindLastBunch(ArchivePlace& place, uint32_t mode);

// The version of the archive as the storage has it: 2 where it says nothing of versions, and none
// before the first backup.
std::optional<uint32_t> ReadArchiveVersion(const Data::Database& main_database);

// Tells the encoder which numbers the stored names have.
void FillPropertyNameEncoding(const Data::Database& main_database, PropertyNameEncoder& encoder);

// The bunches that the storage lists. In layout 1 that is a table which no deletion changes, so
// these are the ones that are there.
std::set<uint64_t> ReadBunchList(ArchivePlace& place, const Data::Database& main_database);

// Whether the password opens the bunch; nothing for a damaged one. Throws what may pass.
std::optional<bool> CanOpenBunch(uint64_t bunch, ArchivePlace& place, BunchProvider& bunches);

// The times of the backups to which those of a bunch refer, as far as they can be read.
BackupTimes ReadReferences(uint64_t bunch, const std::vector<BackupRecord>& all_backups,
                           const Data::Database& main_database, BunchProvider& bunches);

// The bunches may be written meanwhile.
std::shared_ptr<ItemStorageReader> CreateSqliteRankedStorageReader(
    std::shared_ptr<ArchivePlace> place, const Data::Database& main_database,
    std::shared_ptr<BunchProvider> bunches);

}  // namespace VizOdiziv
