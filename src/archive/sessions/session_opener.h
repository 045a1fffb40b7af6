#pragma once

#include "archive/sessions/open_session.h"
#include "archive/sessions/resolve_uri.h"

namespace VizOdiziv {

// Opens one archive any number of times.
class ArchiveSessionOpener {
public:
    // Throws without a place or the name of a stream.
    ArchiveSessionOpener(std::shared_ptr<ExecutionContextProvider> contexts,
                         std::shared_ptr<RawArchiveAccessEnvironment> environment,
                         ArchiveLocation location, ArchiveOpenParameters parameters,
                         std::shared_ptr<Canceller> canceller);

    std::shared_ptr<ArchiveSession> Open(uint32_t mode) const;

    const ArchiveLocation& GetLocation() const { return location_; }
    const ArchiveOpenParameters& GetOptions() const { return parameters_; }

private:
    const std::shared_ptr<ExecutionContextProvider> contexts_;
    const std::shared_ptr<RawArchiveAccessEnvironment> environment_;
    const ArchiveLocation location_;
    const ArchiveOpenParameters parameters_;
    const std::shared_ptr<Canceller> canceller_;
};

// For the data that the application keeps in a backup.
std::unique_ptr<ArchiveSessionOpener> CreateAaibArchiveSessionOpener(
    std::shared_ptr<ExecutionContextProvider> contexts, const UriResolver& resolver,
    const Common::Credentials& credentials, const ArchiveOpenParameters& parameters,
    Core::ComponentContainer& components, std::shared_ptr<Canceller> canceller,
    const std::string& application_id, std::shared_ptr<StorageFactory> storage_factory);

}  // namespace VizOdiziv
