/*
 * Opens archive sessions in one of two ways and puts both behind the same simple session. The
 * local way builds a bridge over factories for places and storages; the remote way builds one over
 * an executor that connects to another agent and connects again when needed. OpenArchiveSession
 * chooses between them by the location, and ArchiveSessionOpener keeps the arguments so that the
 * choice can be repeated for any mode.
 */
#include "archive/sessions/open_session.h"

#include <bit>

#include "archive/sessions/client/simple_archive_session.h"
#include "archive/sessions/local/local_session_bridge.h"
#include "archive/sessions/remote/agent_connection.h"
#include "archive/sessions/remote/remote_bridge.h"
#include "backup/speed_config.h"
#include "core/common/exception.h"
#include "core/uri/uri.h"

namespace VizOdiziv {
namespace {

using ConfigurationManagement::SpeedConfiguration;

constexpr uint32_t kAnotherAgent = 3;  // the kind of the location

// Each batch goes out at the speed of the line: the smaller they are, the sooner others get a turn.
std::optional<uint64_t> GetBatchSizeLimit(const SpeedConfiguration& speed) {
    // 1 MiB. A value of 100 or more in this mode falls through to the next line and gets no limit.
    if (speed.Mode == 0 && speed.Value < 100) return 1 << 20;
    if (speed.Mode != 1 || speed.Value == 0) return {};
    // A quarter of the largest power of two that fits into Value * 1024, kept between 32 KiB and 8
    // MiB. For 1000 that is 1024000, rounded down to 524288, so 131072. For 100 it would be 16384,
    // which is raised to 32768. The product is formed in 64 bits.
    return std::clamp<uint64_t>(std::bit_floor(uint64_t{speed.Value} * 1024) / 4, 32 << 10,
                                8 << 20);
}

}  // namespace

std::shared_ptr<ArchiveSession> CreateLocalArchiveSession(
    std::shared_ptr<ArchivePlaceAccessorFactory> accessor_factory,
    std::shared_ptr<StorageFactory> storage_factory, const Common::String& archive_name,
    uint32_t mode, const ArchiveOpenParameters& parameters, std::shared_ptr<Canceller> canceller) {
    return CreateSimpleArchiveSession(
        CreateLocalArchiveSessionBridge(CreateTrivialArchivePlaceAccessEnvironment(
            std::move(accessor_factory), std::move(storage_factory))),
        archive_name, mode, parameters, std::move(canceller));
}

std::shared_ptr<ArchiveSession> CreateRemoteArchiveSession(
    const Connectivity::AgentConnectionArguments& agent, const Common::String& archive_name,
    uint32_t mode, ArchiveOpenParameters parameters, std::shared_ptr<Canceller> canceller,
    std::shared_ptr<ExecutionContextProvider> contexts) {
    ExecutorSettings settings;
    SpeedConfiguration speed;
    // Error handling follows the mode: read options count for reading, write options for the rest.
    // If the matching options are absent, the executor's default stays.
    if (IsReadMode(mode) && parameters.ReadOptions)
        settings.ErrorHandling = parameters.ReadOptions->ErrorHandling;
    if (parameters.WriteOptions) {
        if (!IsReadMode(mode)) settings.ErrorHandling = parameters.WriteOptions->ErrorHandling;
        // The speed comes from the write options whatever the mode is.
        speed = SelectSpeedConfiguration(*parameters.WriteOptions, kAnotherAgent);
    }
    if (const auto limit = GetBatchSizeLimit(speed))
        SetBackupBatchSizeLimit(parameters.SessionOptions, *limit);
    // The session's own threads have no user whom they could ask.
    std::shared_ptr<GenericExecutionContext> context;
    // Runs on the thread of the caller, because the context is that of the operation for which
    // this thread works. The contexts are used without a check, so they must not be null here.
    contexts->Generate(context);
    // The function is kept for reconnecting after this method has returned, hence it holds copies
    // of the agent and the time-out. The canceller is dereferenced here and moved away only in the
    // last statement; the other order would dereference null.
    auto executor = CreateReconnectingRequestExecutor(
        [agent, timeout = settings.ConnectionTimeout] {
            return ConnectToAgentServer(agent, timeout);
        },
        settings, *canceller, std::move(context));
    auto limiter = RemotingUtils::CreateSpeedLimitator();
    // The same configuration that set the size of the batches also sets the limit of the line.
    limiter->SetSpeedLimit(Backup::Utils::GetSpeedLimit(speed));
    return CreateSimpleArchiveSession(
        CreateRemoteSessionBridge(std::move(executor), std::move(limiter)), archive_name, mode,
        parameters, std::move(canceller));
}

std::shared_ptr<ArchiveSession> OpenArchiveSession(
    const std::shared_ptr<ExecutionContextProvider>& contexts,
    const std::shared_ptr<RawArchiveAccessEnvironment>& environment,
    const ArchiveLocation& location, uint32_t mode, const ArchiveOpenParameters& parameters,
    const std::shared_ptr<Canceller>& canceller) {
    // A remote archive needs neither the environment nor the name of the stream: the host and port
    // of the place lead to the agent, which gets the archive name. A URI without a port gives port
    // 0.
    if (location.IsRemote) {
        const Common::Uri place(location.PlaceUri);
        const Connectivity::AgentConnectionArguments agent{
            .HostName = Common::Utf8FromUtf16(place.GetHost()),
            .UserName = location.Credentials.UserName,
            .Password = location.Credentials.Password,
            .Port = place.GetPort() == Common::kNoPort ? 0 : place.GetPort(),
        };
        return CreateRemoteArchiveSession(agent, location.ArchiveName, mode, parameters, canceller,
                                          contexts);
    }
    const auto strategy =
        environment->CreateArchivePlaceAccessStrategy(location.PlaceUri, location.Credentials);
    // Ties the two names together, since the session below asks for ArchiveName while the stream
    // at the place is called StreamName.
    strategy->RegisterName(location.StreamName, location.ArchiveName);
    return CreateLocalArchiveSession(strategy->GetArchivePlaceAccessorFactory(),
                                     strategy->GetStorageFactory(), location.ArchiveName, mode,
                                     parameters, canceller);
}

ArchiveSessionOpener::ArchiveSessionOpener(std::shared_ptr<ExecutionContextProvider> contexts,
                                           std::shared_ptr<RawArchiveAccessEnvironment> environment,
                                           ArchiveLocation location,
                                           ArchiveOpenParameters parameters,
                                           std::shared_ptr<Canceller> canceller)
    : contexts_(std::move(contexts)),
      environment_(std::move(environment)),
      location_(std::move(location)),
      parameters_(std::move(parameters)),
      canceller_(std::move(canceller)) {
    // Looks at the members, as the parameters have been moved from by now.
    Common::CheckExpression(!location_.PlaceUri.empty() && !location_.StreamName.empty(),
                            "!ArchivePlaceUri.empty() && !ArchiveStreamName.empty()");
}

// Nothing is moved out of the members, so the call can be repeated. The sessions share one
// canceller, and cancelling it ends them all.
std::shared_ptr<ArchiveSession> ArchiveSessionOpener::Open(uint32_t mode) const {
    return OpenArchiveSession(contexts_, environment_, location_, mode, parameters_, canceller_);
}

}  // namespace VizOdiziv
