#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <vector>

#include "core/common/error.h"
#include "network/session.h"
#include "network/sockets/socket_address.h"

namespace Network {

enum class Demand : uint32_t { Disabled = 0, Enabled = 1, Required = 2 };

struct EncryptionPolicy {
    Demand Encryption = Demand::Enabled;
    Demand CertificateAuthentication = Demand::Enabled;
    bool TrustSelfSigned = true;

    bool operator==(const EncryptionPolicy&) const = default;
};

// A policy as agents send it.
uint16_t EncodeEncryptionFlags(const EncryptionPolicy& policy);
void DecodeEncryptionFlags(uint16_t flags, EncryptionPolicy& policy);  // keeps what isn't told

struct EncryptionOptions {
    EncryptionPolicy Client{Demand::Enabled, Demand::Disabled, false};
    EncryptionPolicy Server;
    bool PreferAes256 = false;
};

struct MulticastGroup {
    SocketAddress Address;
    uint32_t HopLimit;
};

inline constexpr uint32_t kNoUdpBrowsing = 0xFFFFFFFF;

// What finding computers and connecting to them depends on: built in, changed by policies of the
// registry.
struct ComputerBrowserConfig {
    uint32_t ServerUDPPort = 0;  // 0 or kNoUdpBrowsing: computers are asked over TCP
    uint32_t ClientUDPPort = 0;  // 0: any
    uint32_t ServerTCPPort = 9876;
    std::vector<MulticastGroup> MulticastGroups;
    Common::String HostName;
    std::string AgentName;
    std::array<uint8_t, 3> SystemTriple{3, 0, 0};
    Network::EncryptionOptions EncryptionOptions;
    Common::String UseCertificate;
    SessionCheck SessionAborter;
    std::string PipeName;

    // Until a log-on has succeeded: for each connect, and for each wait for an answer. Sessions
    // with archives set that of their ExecutorSettings.
    std::chrono::milliseconds ConnectionTimeout = std::chrono::seconds(30);
};

// What isn't set has its default, and so has a policy of no use, with a warning in the log. Throws
// when policies can't be read: nobody knows then what they demand.
ComputerBrowserConfig LoadComputerBrowserConfig();

// Whom a log-on is meant for: "QuorvanAgent/server1".
Common::String GetAuthenticationTarget(const std::string& agent_name, const Common::String& host);

}  // namespace Network
