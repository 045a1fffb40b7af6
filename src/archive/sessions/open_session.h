#pragma once

#include "archive/items/open_parameters.h"
#include "archive/places/raw_archive_access.h"
#include "archive/sessions/archive_session.h"
#include "network/browsing/find_agent.h"
#include "tasks/execution_context.h"

// Opening archives. The session is cancelled with the canceller.
namespace VizOdiziv {

// An archive at a place that this process can reach.
std::shared_ptr<ArchiveSession> CreateLocalArchiveSession(
    std::shared_ptr<ArchivePlaceAccessorFactory> accessor_factory,
    std::shared_ptr<StorageFactory> storage_factory, const Common::String& archive_name,
    uint32_t mode, const ArchiveOpenParameters& parameters, std::shared_ptr<Canceller> canceller);

// An archive that another agent serves, by the name under which that one knows it. Connects at
// once. Questions go to the user of the operation for which the calling thread works; the session
// must not outlive it.
std::shared_ptr<ArchiveSession> CreateRemoteArchiveSession(
    const Connectivity::AgentConnectionArguments& agent, const Common::String& archive_name,
    uint32_t mode, ArchiveOpenParameters parameters, std::shared_ptr<Canceller> canceller,
    std::shared_ptr<ExecutionContextProvider> contexts);

// Where an archive lies, and what opens it.
struct ArchiveLocation {
    Common::String PlaceUri;
    Common::String StreamName;   // of the archive, at its place
    Common::String ArchiveName;  // under which the session opens it
    Common::Credentials Credentials = {};
    bool IsRemote = false;  // another agent serves it: that of the place's host
};

// By one of the two above. The environment is needed for a place that isn't remote, the contexts
// for one that is.
std::shared_ptr<ArchiveSession> OpenArchiveSession(
    const std::shared_ptr<ExecutionContextProvider>& contexts,
    const std::shared_ptr<RawArchiveAccessEnvironment>& environment,
    const ArchiveLocation& location, uint32_t mode, const ArchiveOpenParameters& parameters,
    const std::shared_ptr<Canceller>& canceller);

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

}  // namespace VizOdiziv
