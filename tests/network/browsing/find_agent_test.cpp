/*
 * Logs on to agents on this machine's loopback addresses, connects to a service and checks the
 * errors when either fails. LogOn keeps the computer it found in Computer, from which
 * ConnectToService then opens the connection, while the agent records the logons that reach it.
 * The certificate cases vary who is asked for, who answers and what the certificate says, and need
 * a hosts file that is mounted for one thread alone.
 */
#include "network/browsing/find_agent.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/mount.h>

#include <fstream>
#include <future>
#include <thread>

#include "support/loopback_agent.h"
#include "support/openssl_tool.h"
#include "support/thrown_error.h"

namespace Connectivity {
namespace {

constexpr Network::RequestedService kArchives{0x30, 1, 1};

struct Browser {
    explicit Browser(const LoopbackAgent& agent, const Network::EncryptionOptions& options = {}) {
        Arguments.HostName = "127.0.0.1";
        Arguments.UserName = u"bob";
        Arguments.Password = u"secret";
        Arguments.Port = agent.GetAddress().GetPort();
        Config.EncryptionOptions = options;
        Config.ConnectionTimeout = std::chrono::seconds(10);
        // Built last, as it takes the config that the lines above fill.
        Tree = std::make_unique<Network::ComputerBrowser>(Config);
    }

    // Turns an exception into a value, with code 0 where there was none. If LogonToRemote throws,
    // the assignment is not reached and Computer keeps the result of the last logon that worked.
    Common::Error LogOn(std::vector<Network::RequestedService> services) {
        return ThrownError([&] { Computer = LogonToRemote(Arguments, *Tree, services); });
    }

    AgentConnectionArguments Arguments;
    Network::ComputerBrowserConfig Config;
    std::unique_ptr<Network::ComputerBrowser> Tree;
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
        // A promise takes one value only, so a Reply serves a single request; a second answer
        // would throw.
        Text.set_value(std::string(reply.begin(), reply.end()));
    }
    void OnRequestSent(Connection&, uint64_t, uint64_t) override {}

    std::promise<std::string> Text;
};

TEST(RemoteLogon, LeadsToAConnection) {
    EchoingHandler echo;
    LoopbackAgent agent({.UserName = u"bob", .Password = u"secret"}, [&](auto socket) {
        // The handler is set before Start so that no request can come too early for it. The loop
        // keeps this function, and with it the local that holds the connection, alive until the
        // other side has gone.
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
    // With no service asked for, the wrong password does not matter. It is refused only once
    // kArchives is wanted, while 0x31 fails with a code of its own.
    EXPECT_EQ(browser.LogOn({}).GetCode(), 0u);
    EXPECT_EQ(browser.LogOn({{0x31, 1, 1}}).GetCode(), 0xAF0022u);
    const Common::Error refused = browser.LogOn({kArchives});
    EXPECT_EQ(refused.GetCode(), 0xAF0023u);
    EXPECT_EQ(refused.GetReason().GetCode(), 0x40014u);
    // Computer is still the one from the first logon, as the failed ones did not replace it.
    EXPECT_EQ(ThrownError([&] { ConnectToService(*browser.Computer, 0x30, 1); }).GetCode(),
              0xAF0023u);

    browser.Arguments.Port = 1;
    const Common::Error unknown = browser.LogOn({});
    EXPECT_EQ(unknown.GetCode(), 0xAF001Fu);
    EXPECT_EQ(Common::Utf8FromUtf16(unknown.GetMessage().c_str()),
              "Failed to resolve machine address '127.0.0.1' (port 1).");
    EXPECT_EQ(unknown.GetReason().GetCode(), 0x3043Du);
}

// Certificates of a company's own authority, which calls itself "store", too.
void CheckWhoAnswers(const TemporaryFolder& folder) {
    const std::string authority = folder.Path() / "ca.pem", pem = folder.Path() / "agent.pem";
    // The alternative name makes the authority's own certificate fit "store", so the "evil" case
    // shows that only the agent's certificate is compared.
    MakeCertificate(authority, "/CN=Company", "-addext subjectAltName=DNS:store");
    // Asked for by name, the agent must show that name, whatever it calls itself. Asked for by
    // address, its certificate must fit the name it gives. On the machine's own address even
    // "old-name" will do for web1, but the dates and the authority still count. Zero days make a
    // certificate that ends as it is made.
    const struct {
        const char *host, *name;  // whom the user asks for, and who answers
        std::string certificate, days;
        bool shows_authority, trusts_it;
        const char16_t* refusal;
    } cases[] = {
        {"store", "other", "store", "9", true, true, u""},
        {"127.0.0.2", "store", "store", "9", true, true, u""},
        {"store", "evil", "evil", "9", true, true, u"hostname mismatch"},
        {"127.0.0.2", "store", "other", "9", true, true, u"hostname mismatch"},
        {"store", "store", "store", "0", true, true, u"certificate has expired"},
        {"store", "store", "store", "9", false, true, u"unable to get local issuer certificate"},
        {"store", "store", "store", "9", true, false,
         u"self-signed certificate in certificate chain"},

        // This machine's agent.
        {"localhost", "web1", "web1", "9", true, true, u""},
        {"127.0.0.1", "web1", "old-name", "9", true, true, u""},
        {"localhost", "web1", "web1", "0", true, true, u"certificate has expired"},
        {"localhost", "web1", "web1", "9", true, false,
         u"self-signed certificate in certificate chain"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.host + (" at " + c.certificate));
        // For each case req writes the key to pem afresh and passes the request to x509, which
        // appends the signed certificate. The authority's may follow, so the agent's own stands
        // first in the chain.
        OutputOf("openssl req -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=" +
                 c.certificate + " -keyout " + pem +
                 " 2>&- | openssl x509 -req -set_serial 2 -CA " + authority + " -CAkey " +
                 authority + " -days " + c.days + " 2>&- >>" + pem);
        if (c.shows_authority) OutputOf("cat " + authority + " >>" + pem);
        LoopbackAgent agent({.Certificate = pem,
                             .UserName = u"bob",
                             .Password = u"secret",
                             .Name = Common::Utf16FromUtf8(c.name),
                             .Address = Network::ResolveAddresses(c.host).front().ToHostName()});
        Browser browser(agent,
                        {{Network::Demand::Enabled, Network::Demand::Required, c.trusts_it}, {}});
        browser.Arguments.HostName = c.host;
        const Common::Error error = browser.LogOn({kArchives});
        // Where nothing was refused, no such error is found and the message is empty.
        EXPECT_EQ(error.FindByCode(0x30408).GetMessage(), c.refusal);
        // An agent that fails the check must not be sent a logon, and one that passes must have
        // got it.
        EXPECT_EQ(agent.GetLogons().empty(), static_cast<bool>(error));
    }
}

TEST(RemoteLogon, ChecksWhoAnswers) {
    const TemporaryFolder folder;
    const std::string hosts = folder.Path() / "hosts";
    std::ofstream(hosts) << "127.0.0.1 localhost\n127.0.0.2 store\n";
    bool may_mount = false;  // so that one thread alone sees them
    std::thread([&] {
        // The mounts become private first, or the new hosts file could show up in other
        // namespaces.
        may_mount = unshare(CLONE_NEWNS) == 0 &&
                    mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                    mount(hosts.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr) == 0;
        if (may_mount) CheckWhoAnswers(folder);
    }).join();
    if (!may_mount) GTEST_SKIP() << "may not mount here";
}

}  // namespace
}  // namespace Connectivity
