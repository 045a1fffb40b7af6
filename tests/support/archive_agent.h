#pragma once

#include <future>
#include <list>

#include "archive/items/open_parameters.h"
#include "archive/sessions/remote/method_dispatcher.h"
#include "archive/sessions/session_bridge.h"
#include "network/browsing/find_agent.h"
#include "support/loopback_agent.h"

namespace VizOdiziv {

// An agent on this machine that serves archive sessions, over bridges of this process. What its
// clients have called it keeps from one connection to the next.
class ArchiveAgent {
public:
    using BridgeMaker = std::function<std::shared_ptr<ArchiveSessionBridge>()>;  // for each session

    explicit ArchiveAgent(BridgeMaker make_bridge, LoopbackAgent::Settings settings = {});
    ~ArchiveAgent();

    // For whoever logs on; another way in is a stream of one's own.
    Connectivity::AgentConnectionArguments GetArguments() const;
    void Serve(std::shared_ptr<Network::StreamSocket> stream);

    void Forget();      // all clients, as after a restart
    void Disconnect();  // all clients, who may come again

    // Has the newest client asked about an event, and waits for the answer.
    std::pair<uint32_t, Core::NamedTexts> AskClient(const Core::NamedTexts& event);

    LoopbackAgent& GetLoopback() { return loopback_; }

    // Hears of each connection of a client before it is answered that the session is open. Set it
    // while nobody connects.
    std::function<void()> OnClient;

    // With these archives are opened: nothing can read what clients send of them.
    ArchiveOpenParameters Parameters;

private:
    struct Client;

    std::vector<RemoteMethod> MakeMethods();
    void OpenClientSession(Client& client, Common::Guid& id);
    std::shared_ptr<ArchiveSessionBridge> GetBridge(uint64_t session);

    const BridgeMaker make_bridge_;
    std::mutex mutex_;
    std::map<Common::Guid, std::shared_ptr<ClientSession>> sessions_;
    std::vector<std::shared_ptr<ArchiveSessionBridge>> bridges_;  // session 1 is the first
    std::promise<std::pair<uint32_t, Core::NamedTexts>> answer_;
    MethodDispatcher dispatcher_;
    std::list<Client> clients_;
    LoopbackAgent loopback_;  // the last member, since its threads use the others
};

}  // namespace VizOdiziv
