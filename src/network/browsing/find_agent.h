#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "network/browsing/computer_browser.h"
#include "network/connection.h"

namespace Connectivity {

// Another agent, and who logs on there.
struct AgentConnectionArguments {
    std::string HostName;
    Common::String UserName, Password;
    uint32_t Port = 0;  // 0: the browser's own
};

// Finds the computer, gives it the user's credentials and checks that it offers the services, if
// any are asked for: first what it says, then by logging on. Where certificates are checked, its
// own has to bear the host's name, unless it is found at a loopback address. Throws
// MachineNotResolved, which has a reason if the host is known, DirectoryNotOpened, LogonNotDefined,
// ProtocolNotSupported or MachineNotConnected.
std::unique_ptr<Network::ComputerIdentifier> LogonToRemote(
    const AgentConnectionArguments& arguments, Network::ComputerBrowser& browser,
    std::span<const Network::RequestedService> services);

// A connection to one service of a computer, not started yet. Throws MachineNotConnected.
std::shared_ptr<Connection> ConnectToService(const Network::ComputerIdentifier& computer,
                                             uint16_t service, uint16_t version);

}  // namespace Connectivity
