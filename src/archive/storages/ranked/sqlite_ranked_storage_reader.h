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
constexpr char16_t kSqliteRankedMetaProperty[] = u"SqliteRanked.meta";  // only in layout 1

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

// The times of the backups to which those of a bunch refer.
BackupTimes ReadReferences(uint64_t bunch, const std::vector<SessionRecord>& sessions,
                           const Data::Database& main_database, BunchProvider& bunches);

// The bunches may be written meanwhile. `storage_version` is that of the layout in which the
// storage lies now.
std::shared_ptr<ItemStorageReader> CreateSqliteRankedStorageReader(
    std::shared_ptr<ArchivePlace> place, const Data::Database& main_database,
    std::shared_ptr<BunchProvider> bunches, uint8_t storage_version);

}  // namespace VizOdiziv
