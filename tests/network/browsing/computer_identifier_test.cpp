/*
 * Opens service sockets through ComputerIdentifier to a LoopbackAgent and compares what the agent
 * heard with what was allowed. MakeEntry yields the entry for an agent, and some tests bend it,
 * with other flags, password or address, before an identifier uses it. GetLogons tells whether and
 * how a log-on got through, so a test can see that the client gave up before it and not after.
 * Other tests cover version ranges, time limits, the sharing of sessions and the order of
 * computers.
 */
#include "network/browsing/computer_identifier.h"

#include <gtest/gtest.h>

#include "network/tls/ssl_client.h"
#include "support/loopback_agent.h"
#include "support/openssl_tool.h"

namespace Network {
namespace {

using namespace std::chrono_literals;

constexpr RequestedService kArchives{0x30, 1, 1};

void Echo(const std::shared_ptr<StreamSocket>& socket) {
    uint8_t byte;
    while (socket->Receive({&byte, 1})) socket->Send({&byte, 1});
}

// answer starts as 0, so that only a byte that came back can make it 7.
bool Echoes(StreamSocket& socket) {
    uint8_t byte = 7, answer = 0;
    return socket.Send({&byte, 1}) && socket.Receive({&answer, 1}) && answer == 7;
}

struct Certificate {
    // Path is built from Folder, so Folder has to stay first; this body runs after both.
    Certificate() { MakeCertificate(Path, "/CN=loopback"); }
    const TemporaryFolder Folder;
    const std::string Path = Folder.Path() / "agent.pem";
};

TEST(ComputerIdentifier, AgreesOnVersions) {
    LoopbackAgent agent({.Services = {{5, {3, 7, 0}}, {6, {5, 7, 0}}}});
    const ComputerIdentifier computer(agent.MakeEntry({}));
    const auto check = [&](std::vector<RequestedService> services) {
        const Common::Error error = computer.IsProtocolSupported(services);
        return error ? Common::Utf8FromUtf16(error.GetMessage().c_str()) : "";
    };
    // The agent has 3 to 7 of service 5 and 5 to 7 of service 6. Asked for 2 to 4 and 1 to 5, they
    // share 3 to 4 and 5. Asked for 1 to 4, service 6 misses by one, and one miss fails the whole
    // list.
    EXPECT_EQ(check({{5, 2, 4}, {6, 1, 5}}), "");
    EXPECT_EQ(check({{5, 2, 4}, {6, 1, 4}}),
              "The version of the service on the remote machine is unsupported.");
    EXPECT_EQ(check({{5, 8, 9}}),
              "The version of the service on the remote machine is unsupported.");
    EXPECT_EQ(check({{7, 1, 1}}), "The required service is unavailable on the remote machine.");
    EXPECT_EQ(check({}), "Protocol is not specified.");
    // The entry alone decides, without a log-on.
    EXPECT_TRUE(agent.GetLogons().empty());
}

// What is asked of the client, what the server says and can, and what comes of it.
TEST(ComputerIdentifier, EncryptsAsItsPolicyDemands) {
    const Certificate certificate;
    // In each policy below the first demand is for encryption, the second for a certificate.
    const Demand none = Demand::Disabled, may = Demand::Enabled, must = Demand::Required;
    const struct {
        const char* what;
        EncryptionPolicy client;
        LoopbackAgent::Settings server;
        const char* logon;  // null: it fails, and nobody hears the password
    } cases[] = {
        {"no TLS there", {may, none}, {.ServerFlags = 0}, "plain open bob"},
        {"nobody wants it", {none, none}, {.Policy = {may, may}}, "plain open bob"},
        {"both refuse it for the data",
         {none, none},
         {.Policy = {none, may}, .EncryptsData = false},
         "TLS open bob"},
        {"both may, with certificate",
         {may, may},
         {.Policy = {may, may}, .Certificate = certificate.Path},
         "TLS open bob"},
        {"required",
         {must, must},
         {.Policy = {may, may}, .Certificate = certificate.Path},
         "TLS open bob"},
        {"certificate for the log-on alone",
         {none, must},
         {.Policy = {may, may}, .Certificate = certificate.Path, .EncryptsData = false},
         "TLS open bob"},
        {"required, and flags were cleared", {must, none}, {.ServerFlags = 0}, nullptr},
        {"certificate required, and flags were cleared", {none, must}, {.ServerFlags = 0}, nullptr},
        {"certificate required, options cleared",
         {none, must},
         {.ServerFlags = 4, .Certificate = certificate.Path, .EncryptsData = false},
         "TLS open bob"},
        {"certificate required, there is none",
         {may, must},
         {.Policy = {may, may}, .CanEncrypt = false},
         nullptr},
        {"the server insists", {none, none}, {.Policy = {must, may}}, nullptr},
        {"the server refuses", {must, none}, {.Policy = {none, may}}, nullptr},
        {"the server wants certificates", {may, none}, {.Policy = {may, must}}, nullptr},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        LoopbackAgent::Settings settings = c.server;
        settings.UserName = u"bob";
        settings.Password = u"secret";
        LoopbackAgent agent(settings, Echo);
        ComputerBrowserConfig config;
        config.EncryptionOptions.Client = c.client;
        config.EncryptionOptions.Client.TrustSelfSigned = true;
        const ComputerIdentifier computer(agent.MakeEntry(config));

        std::shared_ptr<StreamSocket> socket;
        uint16_t version = 0;
        const auto error =
            computer.OpenServiceSocket(kArchives, &GetDefaultClientAuthProvider(), socket, version);
        // Where a log-on is expected, the echo shows that the socket still works after it, even if
        // TLS served the log-on alone. Elsewhere the refusal has to come before the agent hears of
        // any user.
        if (c.logon) {
            ASSERT_FALSE(error) << Common::Utf8FromUtf16(error.GetMessage().c_str());
            EXPECT_EQ(agent.GetLogons(), std::vector<std::string>{c.logon});
            EXPECT_EQ(version, 1);
            EXPECT_TRUE(Echoes(*socket));
        } else {
            EXPECT_EQ(error.GetCode(), 0x30412u);
            EXPECT_TRUE(agent.GetLogons().empty());
        }
    }
}

// Whatever the peer says of itself, or somebody on the way says in its name: flags that were
// cleared, another policy, no TLS after all.
TEST(ComputerIdentifier, KeepsThePasswordFromWhoeverClearsFlags) {
    const Certificate certificate;
    const Demand demands[] = {Demand::Disabled, Demand::Enabled, Demand::Required};
    int logons = 0;
    // i counts through all combinations like digits: client 9, server 9, flags 4, tls 3. So 500
    // gives a client with Required and Enabled, a server with Enabled and Disabled, flags 32 and
    // tls 1.
    for (int i = 0; i < 9 * 9 * 4 * 3; ++i) {
        const EncryptionPolicy client{demands[i % 3], demands[i / 3 % 3]};
        const EncryptionPolicy server{demands[i / 9 % 3], demands[i / 27 % 3]};
        const uint32_t flags = (i / 81 & 1 ? 4 : 0) | (i / 81 & 2 ? 32 : 0);
        const int tls = i / 324;  // refused, not possible, possible
        const bool encrypts_data = client.Encryption == Demand::Required;
        // Clients that demand neither may log on without TLS, so they prove nothing here: 4 of the
        // 9 policies are left out.
        if (!encrypts_data && client.CertificateAuthentication != Demand::Required) continue;

        SCOPED_TRACE(i);
        LoopbackAgent agent({.ServerFlags = tls ? 4u : 0u,
                             .Policy = server,
                             .CanEncrypt = tls == 2,
                             .Certificate = certificate.Path,
                             .UserName = u"bob",
                             .Password = u"secret"});
        ComputerBrowserConfig config;
        config.EncryptionOptions.Client = client;
        const auto entry = agent.MakeEntry(config);
        // Only the client's idea of the agent changes. The agent itself stays as set up above, so
        // the flags may promise too much or too little.
        entry->Addresses.front().ServerFlags = flags;
        std::shared_ptr<StreamSocket> socket;
        uint16_t version;
        // The error is ignored, since many combinations have to fail; what counts is what the
        // agent heard and which socket came out.
        ComputerIdentifier(entry).OpenServiceSocket(kArchives, &GetDefaultClientAuthProvider(),
                                                    socket, version);
        for (const std::string& logon : agent.GetLogons()) EXPECT_EQ(logon, "TLS open bob");
        // If a certificate alone was demanded, the data may go on without TLS, and a plain socket
        // is right.
        EXPECT_TRUE(!socket || !encrypts_data || dynamic_cast<SSLClient*>(socket.get()));
        logons += socket != nullptr;
    }
    // Without a single success the checks above could pass without having looked at anything.
    EXPECT_GT(logons, 0);
}

TEST(ComputerIdentifier, TellsWhyALogonFails) {
    // The agent answers the log-on with the given result: 0 and 3 let the client in, 4 has a code
    // of its own, and 1, 2 and 9 share the one of a wrong password, which is tried for real below.
    const struct {
        uint8_t result;
        uint32_t code;
    } cases[] = {{0, 0}, {3, 0}, {2, 0x40014}, {4, 0x30422}, {9, 0x40014}, {1, 0x40014}};
    for (const auto& c : cases) {
        LoopbackAgent agent({.ServerFlags = 0, .UserName = u"bob", .Result = c.result});
        const ComputerIdentifier computer(agent.MakeEntry({}));
        EXPECT_EQ(
            computer.ProbeConnection({&kArchives, 1}, &GetDefaultClientAuthProvider()).GetCode(),
            c.code)
            << int{c.result};
    }
    LoopbackAgent agent({.ServerFlags = 0, .UserName = u"bob", .Password = u"secret"});
    const auto entry = agent.MakeEntry({});
    entry->Password = u"wrong";
    EXPECT_EQ(ComputerIdentifier(entry)
                  .ProbeConnection({&kArchives, 1}, &GetDefaultClientAuthProvider())
                  .GetCode(),
              0x40014u);
}

TEST(ComputerIdentifier, GivesUpOnASilentServer) {
    const Common::Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // Without bind, listen takes a free port on the wildcard address. The client needs a real
    // target, so the address is set to loopback afterwards.
    ASSERT_EQ(listen(listener.Get(), 5), 0);
    sockaddr_in bound{};
    socklen_t length = sizeof(bound);
    getsockname(listener.Get(), reinterpret_cast<sockaddr*>(&bound), &length);
    bound.sin_addr.s_addr = htonl(INADDR_LOOPBACK);

    // Serves only to make the entry, whose address is then replaced by that of the listener.
    LoopbackAgent agent({.UserName = u"bob"});
    ComputerBrowserConfig config;
    config.ConnectionTimeout = 50ms;
    const auto entry = agent.MakeEntry(config);
    entry->Addresses.front().Address = {reinterpret_cast<sockaddr*>(&bound), length};
    const ComputerIdentifier computer(entry);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(computer.ProbeConnection({&kArchives, 1}, &GetDefaultClientAuthProvider()));
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);

    // The password has not been sent after the question that nobody answered.
    const Common::Descriptor peer(accept(listener.Get(), nullptr, nullptr));
    std::string received(1'000, '\0');
    // The system completed the connection in the listener's queue, so what the client sent can
    // still be read now. recv gives -1 on failure, which counts as nothing received.
    received.resize(std::max<ssize_t>(0, recv(peer.Get(), received.data(), received.size(), 0)));
    EXPECT_EQ(received.find("b\0o\0b"), std::string::npos);
    EXPECT_LT(received.size(), 20u);
}

TEST(ComputerIdentifier, ServicesOfAGroupShareASession) {
    std::atomic<int> sessions = 0;
    const auto serve = [&](std::shared_ptr<StreamSocket> socket) {
        ++sessions;
        // Declared before the session, so that the list is there as long as the session may report
        // a channel. The threads are joined after the session has gone.
        std::vector<std::jthread> threads;
        const auto session = CreateSession(socket, [&](auto channel, ConstBytes) {
            threads.emplace_back([channel] { Echo(channel); });
        });
        while (session->SendKeepAlive()) std::this_thread::sleep_for(1ms);
    };
    const LoopbackAgent::Settings settings{.ServerFlags = 0,
                                           .Services = {{0x30, {1, 1, 1}}, {0x31, {1, 1, 1}}}};
    LoopbackAgent agent(settings, serve), namesake(settings, serve);
    const auto entry = agent.MakeEntry({});
    const ComputerIdentifier computer(entry);
    const auto open = [](uint16_t id, const ComputerIdentifier& at) {
        std::shared_ptr<StreamSocket> socket;
        uint16_t version;
        EXPECT_FALSE(
            at.OpenServiceSocket({id, 1, 1}, &GetDefaultClientAuthProvider(), socket, version));
        return socket;
    };
    auto first = open(0x30, computer), second = open(0x31, computer);
    // The echoes come before the count, as they prove that the agent has taken the connection.
    EXPECT_TRUE(Echoes(*first));
    EXPECT_TRUE(Echoes(*second));
    EXPECT_EQ(sessions, 1);
    first.reset();
    EXPECT_TRUE(Echoes(*second));
    second.reset();
    // With both sockets gone the session is over, and the next socket needs a new connection.
    first = open(0x30, computer);
    EXPECT_TRUE(Echoes(*first));
    EXPECT_EQ(sessions, 2);

    // Another agent with the same name and id.
    const ComputerIdentifier other(entry, namesake.MakeEntry({})->Addresses.front());
    // The identifier borrows the entry but goes to the address of namesake. The session to the
    // first agent is still open through first and must not be used.
    EXPECT_TRUE(Echoes(*open(0x30, other)));
    EXPECT_EQ(sessions, 3);
}

TEST(ComputerIdentifier, IsOrderedByNameAndServer) {
    const auto make = [](const char16_t* name, uint32_t id) {
        return ComputerIdentifier(
            std::make_shared<ComputerEntry>(name, id, ComputerBrowserConfig()));
    };
    // The name decides first: a with id 2 comes before b with id 1. The id decides among equal
    // names, and null comes before a computer.
    const ComputerIdentifier a = make(u"a", 2), b = make(u"b", 1), b2 = make(u"b", 2);
    EXPECT_LT(CompareComputers(&a, &b), 0);
    EXPECT_GT(CompareComputers(&b2, &b), 0);
    EXPECT_EQ(CompareComputers(&b, dynamic_cast<ComputerIdentifier*>(b.Clone().get())), 0);
    EXPECT_LT(CompareComputers(nullptr, &a), 0);
    EXPECT_EQ(CompareComputers(nullptr, nullptr), 0);
}

}  // namespace
}  // namespace Network
