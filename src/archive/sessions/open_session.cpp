#include "archive/sessions/open_session.h"

#include "archive/items/messages.h"
#include "archive/sessions/client/simple_archive_session.h"
#include "archive/sessions/local/local_session_bridge.h"
#include "core/common/error.h"

namespace VizOdiziv {

std::shared_ptr<ArchiveSession> CreateLocalArchiveSession(
    std::shared_ptr<ArchivePlaceAccessorFactory> accessor_factory,
    std::shared_ptr<StorageFactory> storage_factory, const Common::String& archive_name,
    uint32_t mode, const ArchiveOpenParameters& parameters, std::shared_ptr<Canceller> canceller) {
    return CreateSimpleArchiveSession(
        CreateLocalArchiveSessionBridge(CreateTrivialArchivePlaceAccessEnvironment(
            std::move(accessor_factory), std::move(storage_factory))),
        archive_name, mode, parameters, std::move(canceller));
}

std::shared_ptr<ArchiveSession> OpenLocalArchiveSession(
    const std::shared_ptr<ExecutionContextProvider>&,
    const std::shared_ptr<RawArchiveAccessEnvironment>& environment,
    const ArchiveLocation& location, uint32_t mode, const ArchiveOpenParameters& parameters,
    const std::shared_ptr<Canceller>& canceller) {
    if (location.IsRemote) throw Common::Error(Messages::OperationNotSupported);
    const auto strategy =
        environment->CreateArchivePlaceAccessStrategy(location.PlaceUri, location.Credentials);
    strategy->RegisterName(location.StreamName, location.ArchiveName);
    return CreateLocalArchiveSession(strategy->GetArchivePlaceAccessorFactory(),
                                     strategy->GetStorageFactory(), location.ArchiveName, mode,
                                     parameters, canceller);
}

}  // namespace VizOdiziv
