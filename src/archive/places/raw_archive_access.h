#pragma once

#include "archive/places/access_strategy.h"
#include "dto/credentials.h"

namespace VizOdiziv {

// How archives are reached by the place where they lie, for those who have the agent's archive
// manager. For the agent's locations that is done in sessions/location_archives.h, for the data of
// applications in extra_files_place.h.
class RawArchiveAccessEnvironment {
public:
    virtual std::unique_ptr<ArchivePlaceAccessStrategy> CreateArchivePlaceAccessStrategy(
        const Common::String& place_uri, const Common::Credentials& credentials) = 0;

    // For archive data that is open. `exists`: it holds an archive already.
    virtual std::unique_ptr<ArchivePlaceAccessStrategy> CreateArchivePlaceAccessStrategy(
        const std::shared_ptr<Backup::Impl::ArchiveData>& data, bool exists) = 0;

    virtual ArchiveManagement::BackupApiFacade& GetBackupApiFacade() = 0;

    virtual ~RawArchiveAccessEnvironment() = default;
};

}  // namespace VizOdiziv
