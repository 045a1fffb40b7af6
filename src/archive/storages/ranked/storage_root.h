#pragma once

#include "archive/items/readers/reference_resolver.h"
#include "archive/places/archive_place.h"
#include "archive/storages/chains.h"
#include "archive/storages/ranked/bunch_provider.h"
#include "archive/storages/ranked/bunches.h"

namespace VizOdiziv {

// The backups whose bunches are there.
std::vector<BackupRecord> ReadActualBackups(const Data::Database& main_database,
                                            ActualChainRegistry& registry);

// The storage's root, with these backups as its children. They are listed from the main database
// alone.
std::shared_ptr<ItemReader> CreateSqliteRankedStorageRoot(
    std::shared_ptr<ArchivePlace> place, const Data::Database& main_database,
    std::shared_ptr<BunchProvider> bunches, std::shared_ptr<ActualChainRegistry> registry,
    std::shared_ptr<LinkResolver> resolver, std::optional<uint32_t> archive_version);

}  // namespace VizOdiziv
