#include "network/browsing/find_agent.h"

#include <gtest/gtest.h>

#include <future>

#include "support/loopback_agent.h"
#include "support/thrown_error.h"

namespace Connectivity {
namespace {

constexpr Network::RequestedService kArchives{0x30, 1, 1};

struct Browser {
    explicit Browser(const LoopbackAgent& agent) {
        Arguments.HostName = "127.0.0.1";
        Arguments.UserName = u"bob";
        Arguments.Password = u"secret";
        Arguments.Port = agent.GetAddress().GetPort();
        Config.ClientUDPPort = Network::kNoUdpBrowsing;
        Config.ConnectionTimeout = std::chrono::seconds(10);
    }

    Common::Error LogOn(std::vector<Network::RequestedService> services) {
        return ThrownError([&] { Computer = LogonToRemote(Arguments, Tree, services); });
    }

    AgentConnectionArguments Arguments;
    Network::ComputerBrowserConfig Config;
    Network::ComputerBrowser Tree{Config};
    std::unique_ptr<Network::ComputerIdentifier> Computer;
};

// Answers each request with itself.
struct EchoingHandler final : ConnectionRequestHandler {
    void OnRequest(Connection& connection, uint64_t id, Packet request) override {
        connection.SendReply(id, request);
    }
    void OnRequestKind2(Connection&, uint64_t, Packet) override {}
    void OnRequestAbandoned(Connection&, uint64_t) override {}
};

struct Reply final : ReplyHandler {
    void OnReply(Connection&, uint64_t, Packet reply) override {
        Text.set_value(std::string(reply.begin(), reply.end()));
    }
    void OnRequestSent(Connection&, uint64_t, uint64_t) override {}

    std::promise<std::string> Text;
};

TEST(RemoteLogon, LeadsToAConnection) {
    EchoingHandler echo;
    LoopbackAgent agent({.UserName = u"bob", .Password = u"secret"}, [&](auto socket) {
        const auto connection = CreateClientStreamSocketConnection(socket, {});
        connection->SetConnectionRequestHandler(&echo);
        connection->Start();
        while (connection->IsConnected()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    });
    Browser browser(agent);
    ASSERT_EQ(browser.LogOn({kArchives}).GetCode(), 0u);

    const auto connection = ConnectToService(*browser.Computer, 0x30, 1);
    connection->Start();
    const auto reply = std::make_shared<Reply>();
    const std::string request = "who is there?";
    ASSERT_TRUE(connection->SendRequest(
        {reinterpret_cast<const uint8_t*>(request.data()), request.size()}, reply, 0));
    EXPECT_EQ(reply->Text.get_future().get(), request);
    EXPECT_EQ(agent.GetLogons(), (std::vector<std::string>{"TLS probe bob", "TLS open bob"}));
}

TEST(RemoteLogon, SaysWhyThereIsNone) {
    LoopbackAgent agent({.UserName = u"bob", .Password = u"other"});
    Browser browser(agent);
    EXPECT_EQ(browser.LogOn({}).GetCode(), 0u);
    EXPECT_EQ(browser.LogOn({{0x31, 1, 1}}).GetCode(), 0xAF0022u);
    const Common::Error refused = browser.LogOn({kArchives});
    EXPECT_EQ(refused.GetCode(), 0xAF0023u);
    EXPECT_EQ(refused.GetReason().GetCode(), 0x40014u);
    EXPECT_EQ(ThrownError([&] { ConnectToService(*browser.Computer, 0x30, 1); }).GetCode(),
              0xAF0023u);

    browser.Arguments.Port = 1;
    const Common::Error unknown = browser.LogOn({});
    EXPECT_EQ(unknown.GetCode(), 0xAF001Fu);
    EXPECT_EQ(Common::Utf8FromUtf16(unknown.GetMessage().c_str()),
              "Failed to resolve machine address '127.0.0.1' (port 1).");
}

}  // namespace
}  // namespace Connectivity
