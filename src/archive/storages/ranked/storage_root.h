#pragma once

#include "archive/items/readers/reference_resolver.h"
#include "archive/places/archive_place.h"
#include "archive/storages/chains.h"
#include "archive/storages/ranked/bunch_provider.h"
#include "archive/storages/ranked/bunches.h"

namespace VizOdiziv {

struct RankedStorage {
    std::shared_ptr<ArchivePlace> place;
    Data::Database main_database;
    std::shared_ptr<BunchProvider> bunches;
    std::optional<uint32_t> archive_version;
    std::shared_ptr<ActualChainRegistry> registry;
};

// The backups whose bunches are there.
std::vector<BackupRecord> ReadActualBackups(const RankedStorage& storage);

// The storage's root, with these backups as its children. They are listed from the main database
// alone.
std::shared_ptr<ItemReader> CreateSqliteRankedStorageRoot(const RankedStorage& storage,
                                                          std::shared_ptr<LinkResolver> resolver);

}  // namespace VizOdiziv
