#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "network/browsing/computer_entry.h"
#include "network/sockets/logon_messages.h"

// Another agent, on a free port of this machine: it can be found and logged on to, with TLS and
// without.
class LoopbackAgent {
public:
    struct Settings {
        uint32_t ServerFlags = 4 | 32;  // TLS; it tells its policy
        Network::EncryptionPolicy Policy{};
        bool CanEncrypt = true;
        std::string Certificate{};  // a PEM file with key and chain; empty: anonymous
        bool EncryptsData = true;   // or the log-on alone
        std::u16string UserName{}, Password{};
        uint8_t Result = 0;  // of a log-on with the right credentials
        std::map<uint16_t, Network::ServiceVersions> Services{{0x30, {1, 1, 0}}};
        std::u16string Name = u"loopback";
        std::string Address = "127.0.0.1";  // 127.0.0.2 counts as that of another machine
    };

    // Gets each stream that stands, on a thread of its own.
    using Handler = std::function<void(std::shared_ptr<Network::StreamSocket>)>;

    explicit LoopbackAgent(Settings settings, Handler handler = {});
    ~LoopbackAgent();

    const Network::SocketAddress& GetAddress() const { return address_; }

    // What a browser knows once it has found this agent.
    std::shared_ptr<Network::ComputerEntry> MakeEntry(const Network::ComputerBrowserConfig& config);

    // How each log-on came: "plain" or "TLS", then "probe" or "open", then the user.
    std::vector<std::string> GetLogons() const;

private:
    void Serve(Common::Descriptor socket);
    std::vector<uint8_t> MakeBrowseReply() const;
    uint8_t LogOn(const std::vector<uint8_t>& request, const char* transport);

    const Settings settings_;
    const Handler handler_;
    Common::Descriptor listener_;
    Network::SocketAddress address_;
    mutable std::mutex mutex_;
    std::vector<std::string> logons_;
    std::vector<std::weak_ptr<Network::StreamSocket>> sockets_;
    std::vector<std::jthread> connections_;
    std::jthread acceptor_;
};
