#pragma once

#include "archive/places/messenger_factory.h"
#include "archive/places/raw_stream_place.h"

namespace VizOdiziv {

// For the archives at a location of the agent. The kind of place follows from it:
//
//     a location or session of "Archive2"        streams as they are: raw_stream_place.h
//     tape                                       one file: single_file_place.h
//     all others                                 a file for each stream: multi_file_place.h
//
// The agent's objects outlive the factory.
std::shared_ptr<ArchivePlaceAccessorFactory> CreateArchivePlaceOverBackupLocationAccessorFactory(
    ArchiveManagement::BackupApiFacade& archive_manager, const Common::String& place_uri,
    const Common::Credentials& credentials, std::shared_ptr<AppArchiveLockFactory> lock_factory,
    std::shared_ptr<MessengerFactory> messenger_factory, StorageRemover remover);

// The same for an archive whose data the agent has opened already. `exists`: it holds one.
std::shared_ptr<ArchivePlaceAccessorFactory> CreateArchivePlaceOverArchiveDataAccessorFactory(
    std::shared_ptr<Backup::Impl::ArchiveData> data, bool exists,
    std::shared_ptr<AppArchiveLockFactory> lock_factory, StorageRemover remover);

// Whether items of an archive there can be copied into another backup of it.
bool CanCopyItems(Backup::LocationTraits& traits);

}  // namespace VizOdiziv
