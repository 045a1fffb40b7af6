/*
 * Logs on to another agent through a computer browser set up for this one attempt, then connects
 * to the service there that has the id of kAgentServer. Whatever fails on the way leaves as one
 * kind of error.
 */
#include "archive/sessions/remote/agent_connection.h"

#include "archive/sessions/remote/messages.h"
#include "core/common/exception.h"
#include "network/session_keep_alive.h"

namespace VizOdiziv {

constexpr Network::RequestedService kAgentServer{48, 1, 1};

std::shared_ptr<Connectivity::Connection> ConnectToAgentServer(
    const Connectivity::AgentConnectionArguments& arguments, std::chrono::milliseconds timeout) {
    try {
        auto config = Network::LoadComputerBrowserConfig();
        // One time-out serves both the aborter of dead sessions and the connecting itself.
        config.SessionAborter = {Network::CreateDeadSessionAborter(), timeout};
        config.ConnectionTimeout = timeout;
        Network::ComputerBrowser browser(config);
        const auto computer =
            Connectivity::LogonToRemote(arguments, browser, std::array{kAgentServer});
        return Connectivity::ConnectToService(*computer, kAgentServer.Id, kAgentServer.MaxVersion);
    } catch (...) {
        // Names the service, host, port and user, but leaves out the password.
        throw Common::ConvertAnyExceptionToError(Common::Error(Messages::AgentNotConnected,
                                                               kAgentServer.Id, arguments.HostName,
                                                               arguments.Port, arguments.UserName));
    }
}

}  // namespace VizOdiziv
