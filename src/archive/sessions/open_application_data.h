#pragma once

#include "archive/sessions/open_session.h"
#include "archive/sessions/resolve_uri.h"

namespace VizOdiziv {

// For the data that the application keeps in a backup.
std::unique_ptr<ArchiveSessionOpener> CreateAaibArchiveSessionOpener(
    std::shared_ptr<ExecutionContextProvider> contexts, const UriResolver& resolver,
    const Common::Credentials& credentials, const ArchiveOpenParameters& parameters,
    Core::ComponentContainer& components, std::shared_ptr<Canceller> canceller,
    const std::string& application_id, std::shared_ptr<StorageFactory> storage_factory);

}  // namespace VizOdiziv
