#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "network/browsing/connection_settings.h"
#include "network/session.h"
#include "network/sockets/socket_address.h"

namespace Network {

struct ServiceVersions {
    uint16_t MinVersion, MaxVersion, Group;
};

// Where an agent listens, with its port, and what it has said there. Others may announce themselves
// with the same name and id: their word counts for their own addresses alone.
struct AgentAddress {
    SocketAddress Address;
    uint32_t ServerFlags = 0;
    std::map<uint16_t, ServiceVersions> Services;
};

// What is known of one computer: its answer to a query, and how this side talks to it. Its browser
// keeps it at least as long as it has an address; who holds one keeps it longer. `Name` and
// `ServerId` don't change; the rest is guarded by the mutex, which nobody holds while he waits or
// calls out.
struct ComputerEntry {
    ComputerEntry(Common::String name, uint32_t server_id, const ComputerBrowserConfig& config)
        : Name(std::move(name)), ServerId(server_id), Config(config) {}

    const Common::String Name;
    const uint32_t ServerId;
    const ComputerBrowserConfig Config;  // of the browser that found it

    mutable std::mutex Mutex;
    std::vector<AgentAddress> Addresses;  // the last one answered last
    Common::String ReportedName;
    std::array<uint8_t, 3> SystemTriple{};
    Common::String UserName, Password;

    // Sessions that connections to the same address, with the same name and credentials and to the
    // same group of services, share.
    struct SessionKey {
        Common::String HostName;  // that the certificate bears
        std::string Address;
        uint16_t Port;
        Common::String UserName, Password;
        uint16_t Group;
        auto operator<=>(const SessionKey&) const = default;
    };
    std::map<SessionKey, std::weak_ptr<Session>> Sessions;
};

}  // namespace Network
