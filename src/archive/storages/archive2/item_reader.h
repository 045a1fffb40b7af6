#pragma once

#include "archive/items/item_reader.h"
#include "archive/items/readers/reference_resolver.h"
#include "archive/storages/archive2/archive_accessor.h"

namespace VizOdiziv {

// The root of an archive, whose children are the backups. `archive_version` is the one that its
// newest complete backup was written with.
std::shared_ptr<ItemReader> OpenArchive2RootItemReader(
    std::shared_ptr<ArchiveApi::Item> root, const std::shared_ptr<LinkResolver>& resolver,
    const ArchiveMutex& mutex, uint32_t& archive_version);

// The archive's item behind a reader of this storage, or behind readers that change what it shows.
// Null for other storages' readers, and for the root.
std::shared_ptr<ArchiveApi::Item> TryGetArchive2Item(const std::shared_ptr<ItemReader>& reader);

// Declares the backups of these times invalid, or none of them if it fails. It counts once the
// archive has saved it. The caller holds the archive's mutex.
void InvalidateBackups(ArchiveApi::Item& root, const BackupTimes& times);

}  // namespace VizOdiziv
