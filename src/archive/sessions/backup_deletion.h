#pragma once

#include "archive/items/item_storage.h"
#include "archive/places/archive_place.h"

// Deletes backups of an open archive. Those of one chain can only go together: when others depend
// on a backup that is to go, nothing is deleted and BackupsHaveDependents is thrown.
namespace VizOdiziv {

struct ArchiveToModify {
    ArchivePlace& Place;
    const std::vector<ItemStorage>& Storages;
    const LinkResolver& Resolver;  // with the root of all storages
};

void DeleteItems(const ArchiveToModify& archive, const BackupTimes& backups);

// The backups from the first time to the last, both included. Where the first is above the last,
// they are compared as unsigned: the last one may be "until the end".
void DeleteRoots(const ArchiveToModify& archive, int64_t first, int64_t last);

// For each id the first backup that has it. Also refused when another backup has the same time,
// since storages know them by their times.
void DeleteSlices(const ArchiveToModify& archive, const std::vector<Common::Guid>& backup_ids);

// Those of the backups that can be deleted without others.
BackupTimes GetDeletableVersions(const std::vector<ItemStorage>& storages,
                                 const BackupTimes& backups);

}  // namespace VizOdiziv
