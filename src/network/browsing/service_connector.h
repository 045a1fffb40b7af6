#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "network/browsing/computer_identifier.h"
#include "network/sockets/logon_messages.h"

namespace Network {

// One attempt to reach services of a computer: TCP or the agent's local pipe, then TLS, then the
// log-on. What the two sides agree on belongs to this attempt alone.
//
// The address is found before (find_agent.h); ports and time-outs stand in connection_settings.h.
// In which version a service is used, and which connections share a session, is settled before: in
// network/browsing/computer_identifier.cpp.
//
// Each side's words are frames; numbers are little-endian. docs/agent_protocol.md draws them.
class ServiceConnector {
public:
    // The version is the newest that both sides know.
    struct Service {
        uint16_t Id, Version;
    };

    // `host_name` is what a certificate has to bear, unless the address is a loopback one.
    ServiceConnector(const ComputerEntry& entry, Common::String host_name,
                     const AgentAddress& address, std::vector<Service> services,
                     bool has_local_service, ClientAuthProvider* provider,
                     std::shared_ptr<CheckCertificateCallback> checker);

    // The connected stream, logged on; throws. With `probe` the server hangs up then.
    std::shared_ptr<StreamSocket> Connect(bool probe);

private:
    // The server's word on a log-on.
    struct Answer {
        enum Verdict : uint8_t {
            Accepted = 0,
            Continue = 1,
            Rejected = 2,
            AcceptedToo = 3,
            NotStarted = 4
        } Result = Rejected;
        std::vector<uint8_t> Token;

        bool IsAcceptance() const { return Result == Accepted || Result == AcceptedToo; }
    };

    std::shared_ptr<StreamSocket> OpenTransport();
    bool AgreeOnTls(Connection& connection);
    void NegotiateTls(Connection& connection);
    std::optional<EncryptionPolicy> AskForServerPolicy(Connection& connection) const;
    void LogOn(Connection& connection, bool probe);
    std::optional<Answer> RequestServices(Connection& connection, bool probe, uint32_t method,
                                          ConstBytes token) const;
    static std::optional<Answer> Ask(Connection& connection, uint16_t type, ConstBytes body);

    const ComputerEntry& entry_;
    const Common::String host_name_;
    const SocketAddress address_;
    const std::vector<Service> services_;
    const bool has_local_service_;
    ClientAuthProvider* const provider_;
    const std::shared_ptr<CheckCertificateCallback> checker_;

    uint32_t server_flags_, methods_;
    Common::String user_, password_;
    EncryptionPolicy server_;
    std::shared_ptr<StreamSocket> plain_;  // what goes on after the log-on, if that isn't the TLS
    bool may_use_pipe_;
};

}  // namespace Network
