/*
 * Opens an archive in a folder by way of an agent on this machine rather than directly. The agent
 * builds local session bridges over the folder, and the session is opened against its loopback
 * port with the same mode and parameters. The returned pointer keeps both alive through its
 * deleter.
 */
#include "support/remote_folder_session.h"

#include "archive/sessions/local/local_session_bridge.h"
#include "archive/sessions/location_archives.h"
#include "archive/sessions/open_session.h"
#include "archive/storages/choose_storage.h"
#include "core/text/strict_utf8.h"
#include "platform/agent/components.h"
#include "support/archive_agent.h"

namespace VizOdiziv {

std::shared_ptr<ArchiveSession> OpenRemoteFolderSession(const std::filesystem::path& archive,
                                                        uint32_t mode,
                                                        const ArchiveOpenParameters& parameters,
                                                        std::shared_ptr<Canceller> canceller) {
    static Components components("/dev/null");  // they have the locks, and know nothing
    // Made once and shared by all calls. It is declared after the components it uses, so at exit
    // it is destroyed before them.
    static const auto environment = CreateRawArchiveAccessOverComponents(
        components, CreateStandardStorageFactory(), CreateDefaultMessengerFactory(),
        LockMode::ArchiveManager);
    const std::shared_ptr<ArchivePlaceAccessStrategy> strategy =
        environment->CreateArchivePlaceAccessStrategy(Common::ConvertFromUtf8(archive), {});
    // The location below asks for this name, as stream and as archive.
    strategy->RegisterName(u"site", u"site");

    LoopbackAgent::Settings settings;
    settings.UserName = u"anna";
    settings.Password = u"secret of anna";
    // The factory holds its own reference to the strategy, which thus outlives this function, and
    // each call of it makes a new bridge over that same strategy.
    auto agent = std::make_shared<ArchiveAgent>(
        [strategy] {
            return CreateLocalArchiveSessionBridge(CreateTrivialArchivePlaceAccessEnvironment(
                strategy->GetArchivePlaceAccessorFactory(), strategy->GetStorageFactory()));
        },
        settings);
    agent->Parameters = parameters;

    const ArchiveLocation location{
        .PlaceUri = u"bsp://127.0.0.1:" +
                    Common::ToUtf16String(agent->GetLoopback().GetAddress().GetPort()),
        .StreamName = u"site",
        .ArchiveName = u"site",
        .Credentials = {settings.UserName, settings.Password},
        .IsRemote = true};
    auto session = OpenArchiveSession(CreateWorkersExecutionContextProvider(nullptr), nullptr,
                                      location, mode, parameters, canceller);
    // Read now, since the capture below moves the session away.
    ArchiveSession* const opened = session.get();
    // The session is moved into the deleter, which ignores the pointer it is given. C++ doesn't
    // fix the order in which captures are destroyed, so they are reset by hand: the session first,
    // while the agent can still answer it.
    return {opened,
            [agent = std::move(agent), session = std::move(session)](ArchiveSession*) mutable {
                session = nullptr;
                agent = nullptr;
            }};
}

}  // namespace VizOdiziv
