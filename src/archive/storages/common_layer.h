#pragma once

#include "archive/items/backup_properties.h"
#include "archive/items/item_storage.h"
#include "archive/items/open_parameters.h"
#include "archive/places/meta/backups_accessor.h"

// What is the same for every storage: which backups are shown, what a new one is given, and the
// removal of unfinished ones.
namespace VizOdiziv {

// `session_id` is that of the backup being written. The accessor may be null.
ItemStorage WrapInCommonLayer(ItemStorage storage, const Common::Guid& session_id, uint32_t mode,
                              const ArchiveOpenParameters& parameters,
                              const std::shared_ptr<BackupsAccessor>& accessor);

// The item of a backup, with its chain and where it lies in the archive among the computed
// properties. Storages with chains show their backups through it. The place knows a backup by its
// "SessionId", or one of version 1 by the property `first_version_id`.
std::shared_ptr<ItemReader> CreateSessionItemReaderCommonWrapper(
    std::shared_ptr<ItemReader> backup, uint64_t chain, ArchivePlace& place,
    const char* first_version_id = kBackupIdProperty);

}  // namespace VizOdiziv
