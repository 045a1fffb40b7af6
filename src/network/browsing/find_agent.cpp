#include "network/browsing/find_agent.h"

#include <netdb.h>

#include "core/common/exception.h"
#include "network/browsing/messages.h"
#include "network/browsing/resolve_host.h"
#include "network/client_credentials.h"

namespace Connectivity {
namespace {

// The agent may listen at one of the host's addresses alone.
std::unique_ptr<Network::ComputerIdentifier> FindAgent(const AgentConnectionArguments& arguments,
                                                       Network::ComputerBrowser& browser) {
    const auto addresses =
        Network::ResolveHost(arguments.HostName, static_cast<uint16_t>(arguments.Port));
    Common::Error reasons;
    for (const Network::SocketAddress& address : addresses) {
        try {
            return browser.FindComputer(address);
        } catch (const Common::Error& reason) {
            reasons = Common::AppendErrorChain(reasons, reason);
        }
    }
    throw Common::Error(Messages::MachineNotResolved, arguments.HostName,
                        addresses.empty() ? 0 : arguments.Port)
        .AddReason(reasons);
}

}  // namespace

std::unique_ptr<Network::ComputerIdentifier> LogonToRemote(
    const AgentConnectionArguments& arguments, Network::ComputerBrowser& browser,
    std::span<const Network::RequestedService> services) {
    auto computer = FindAgent(arguments, browser);
    // Who was asked for by address has no other name than the one that he gives himself.
    const bool is_address =
        !Network::ResolveAddresses(arguments.HostName, AF_UNSPEC, 0, AI_NUMERICHOST).empty();
    if (!is_address) computer->SetHostName(Common::Utf16FromUtf8(arguments.HostName));

    const auto directory = browser.OpenDir(*computer);
    if (!directory)
        throw Common::Error(Messages::DirectoryNotOpened).AddReason(browser.TakeError());
    Network::LogonIoctlRequest request(&arguments.UserName, &arguments.Password);
    directory->IOCTL(request);
    if (directory->HasError())
        throw Common::Error(Messages::LogonNotDefined, arguments.UserName)
            .AddReason(directory->TakeError());

    if (services.empty()) return computer;
    if (auto reason = computer->IsProtocolSupported(services))
        throw Common::Error(Messages::ProtocolNotSupported).AddReason(reason);
    if (auto reason = computer->ProbeConnection(services, &Network::GetDefaultClientAuthProvider()))
        throw Common::Error(Messages::MachineNotConnected, arguments.HostName).AddReason(reason);
    return computer;
}

std::shared_ptr<Connection> ConnectToService(const Network::ComputerIdentifier& computer,
                                             uint16_t service, uint16_t version) {
    std::shared_ptr<Network::StreamSocket> socket;
    uint16_t common_version;
    const Common::Error reason = computer.OpenServiceSocket(
        {service, version, version}, &Network::GetDefaultClientAuthProvider(), socket,
        common_version);
    if (reason)
        throw Common::Error(Messages::MachineNotConnected, computer.GetEntry()->Name)
            .AddReason(reason);
    return CreateClientStreamSocketConnectionCheckAdminAtSource(std::move(socket));
}

}  // namespace Connectivity
