/*
 * Runs the TLS client against real peers: the openssl server behind TlsServer, bare socket pairs,
 * and a server built here on OpenSSL that ignores what it is sent. Most tests connect first, then
 * let one side wait in another thread while this one sends, interrupts or shuts down. The text a
 * TlsServer receives comes out at its console, and what is written there goes to the client.
 * Several tests would hang, not fail, if a call waited where it must not.
 */
#include "network/tls/ssl_client.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <poll.h>

#include <cstring>
#include <fstream>
#include <future>
#include <numeric>

#include "network/sockets/connected_socket.h"
#include "network/tls/certificates.h"
#include "network/tls/check_certificate.h"
#include "support/openssl_tool.h"
#include "support/thrown_error.h"

namespace Network {
namespace {

using namespace std::chrono_literals;

// Accepts any certificate. The one used here is self-signed, so a client that checks its server
// needs this word to connect.
struct Trust final : CheckCertificateCallback {
    bool Check(const CertificateObject&, CertificateCheckInfo&) override { return true; }
};

SSLClientSettings MakeSettings(CipherPolicy ciphers, CertificatePolicy policy) {
    SSLClientSettings settings;
    settings.Ciphers = ciphers;
    settings.Policy = policy;
    settings.Callback = std::make_shared<Trust>();
    return settings;
}

class SSLClientTest : public testing::Test {
protected:
    // The folder must exist before GetPem can name a file in it. Key and certificate are made once
    // and serve all tests of the suite.
    static void SetUpTestSuite() {
        folder_ = new TemporaryFolder;
        MakeCertificate(GetPem(), "/CN=server");
    }
    static void TearDownTestSuite() { delete folder_; }
    static std::string GetPem() { return folder_->Path() / "server.pem"; }
    // The space at the end lets a test append its own options.
    static std::string GetOptions() { return "-quiet -cert " + GetPem() + " "; }

    static inline const TemporaryFolder* folder_;
    const SSLClientSettings settings_ =
        MakeSettings(CipherPolicy::Certified, CertificatePolicy::ServerOnly);
};

std::shared_ptr<SSLClient> Connect(const SSLClientSettings& settings, const TlsServer& server) {
    return CreateSSLClient(settings, CreateInterruptibleSocket(server.Connect(), PipeSocketType));
}

// Gives the socket two buffers, so filling across their border is tested too: 5 bytes are split
// into 2 and 3, and 1 byte into an empty part and 1. The text is cut to what arrived, so an ended
// or interrupted call gives a shorter one.
std::string Receive(StreamSocket& socket, size_t size, bool partial = false) {
    std::string text(size, '\0');
    const auto data = reinterpret_cast<uint8_t*>(text.data());
    text.resize(socket.Receive({data, size / 2}, {data + size / 2, size - size / 2}, partial));
    return text;
}

bool Send(StreamSocket& socket, const std::string& text) {
    return socket.Send({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
}

// MSG_WAITALL waits for the full size unless the stream ends or fails. An error gives -1, which is
// raised to 0 and so to an empty text.
std::string ReadConsole(const TlsServer& server, size_t size) {
    std::string text(size, '\0');
    text.resize(std::max(recv(server.Console.Get(), text.data(), size, MSG_WAITALL), 0L));
    return text;
}

void WriteConsole(const TlsServer& server, const std::string& text) {
    EXPECT_EQ(send(server.Console.Get(), text.data(), text.size(), 0), ssize_t(text.size()));
}

TEST_F(SSLClientTest, SendsWhileItReceives) {
    const SSLClientSettings cases[] = {
        MakeSettings(CipherPolicy::Default, CertificatePolicy::None),
        MakeSettings(CipherPolicy::Certified, CertificatePolicy::ServerOnly),
        MakeSettings(CipherPolicy::Any, CertificatePolicy::ServerOnly),
        MakeSettings(CipherPolicy::Anonymous, CertificatePolicy::None),
    };
    // The bytes count up and start again after 256, so a lost or displaced piece shows in the
    // comparison.
    std::string sent(8'000'000, '\0');
    std::iota(sent.begin(), sent.end(), 0);
    for (const SSLClientSettings& settings : cases) {
        SCOPED_TRACE(static_cast<uint32_t>(settings.Ciphers));
        // OpenSSL leaves ciphers without authentication out by default. ALL and security level 0
        // admit them for the anonymous case.
        const TlsServer server(GetOptions() + "-cipher ALL:@SECLEVEL=0");
        const auto client = Connect(settings, server);
        // Both directions must be drained while they are filled. 8,000,000 bytes do not fit into
        // the socket buffers, and each side would otherwise wait for the other.
        auto at_server = std::async([&] { return ReadConsole(server, sent.size()); });
        auto received = std::async([&] { return Receive(*client, sent.size()); });
        auto answer = std::async([&] { WriteConsole(server, sent); });

        const ConstBytes data(reinterpret_cast<const uint8_t*>(sent.data()), sent.size());
        EXPECT_TRUE(client->Send(data.first(5), data.subspan(5, 100'000), data.subspan(100'005)));
        // Compared inside EXPECT_TRUE, so a failure does not print megabytes.
        EXPECT_TRUE(at_server.get() == sent);
        EXPECT_TRUE(received.get() == sent);
    }
}

TEST_F(SSLClientTest, RefusesPoliciesItCannotFollow) {
    SSLClientSettings settings = settings_;
    // There is no socket at all, so each refusal below must come before the socket is used.
    const auto connect = [&] { CreateSSLClient(settings, nullptr); };
    // Policy 3 needs a location: without one it is refused like the unknown policy 4, and with one
    // the search for the file fails. The location then comes back as the parameter "path".
    struct {
        uint32_t policy;
        std::u16string location;
        Common::String text;
    } const cases[] = {
        {1, u"", u"The required certificate policy is disabled."},
        {3, u"", u"The certificate policy is corrupted."},
        {4, u"", u"The certificate policy is corrupted."},
        {3, u"/no.pem", u"The certificate cannot be found."},
    };
    for (const auto& c : cases) {
        settings.Policy = static_cast<CertificatePolicy>(c.policy);
        settings.CertificateLocation = c.location;
        const Common::Error error = ThrownError(connect);
        EXPECT_EQ(error.GetCode(), 0x303F3u);
        EXPECT_EQ(error.GetMessage(), c.text);
        const char16_t* path = error.GetWideParameter("path");
        EXPECT_EQ(path ? path : u"", c.location);
    }

    // Without certificates there is nothing to verify.
    settings = MakeSettings(CipherPolicy::Anonymous, CertificatePolicy::ServerOnly);
    EXPECT_EQ(ThrownError(connect).GetCode(), 0x30412u);
}

TEST_F(SSLClientTest, ShowsItsCertificateWhereBothSidesHaveOne) {
    // With -Verify the server demands a certificate from the client, so settings that check only
    // the server are not enough.
    const TlsServer server(GetOptions() + "-Verify 1");
    EXPECT_TRUE(ThrownError([&] { Connect(settings_, server); }).FindByCode(0x30412));

    SSLClientSettings settings = settings_;
    settings.Policy = CertificatePolicy::Both;
    settings.CertificateLocation = Common::Utf16FromUtf8(GetPem());
    const auto client = Connect(settings, server);
    EXPECT_TRUE(Send(*client, "hello"));
    EXPECT_EQ(ReadConsole(server, 5), "hello");

    // The state bears the certificate, its key and the location.
    std::vector<uint8_t> state;
    Common::Descriptor descriptor;
    // Serialize hands the connection over to the descriptor, and the client is left with -1.
    client->Serialize(state, descriptor);
    EXPECT_TRUE(descriptor);
    EXPECT_EQ(client->GetDescriptor(), -1);
    size_t position = 11;
    // A part is a four-byte length and then its bytes. The position moves behind the part before
    // the copy is made: a length of 3 at 11 moves it to 18, and the part is 15 to 18. Calls must
    // follow the order in the state.
    const auto read_part = [&] {
        uint32_t size;
        std::memcpy(&size, state.data() + position, sizeof(size));
        position += sizeof(size) + size;
        return std::vector<uint8_t>(state.begin() + position - size, state.begin() + position);
    };
    const auto certificate = FindCertificateByUri(settings.CertificateLocation);
    EXPECT_FALSE(read_part().empty());
    EXPECT_EQ(read_part(), certificate->GetCertificate(CertificateFormat::Der));
    EXPECT_EQ(read_part(), certificate->GetPrivateKey().GetBlob());
    EXPECT_EQ(state[position++], PipeSocketType);
    EXPECT_EQ(state[position++], 2);
    // The length counts bytes, and each UTF-16 unit of the location takes two.
    EXPECT_EQ(read_part().size(), 2 * settings.CertificateLocation.size());
    EXPECT_EQ(position, state.size());
}

TEST_F(SSLClientTest, APeerWithoutTlsFailsTheHandshake) {
    for (const std::string& answer :
         std::vector<std::string>{"HTTP/1.1 400 Bad Request\r\n\r\n", "\x16\x03", ""}) {
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        const Common::Descriptor peer(ends[1]);
        const auto socket = CreateInterruptibleSocket(Common::Descriptor(ends[0]), PipeSocketType);
        ASSERT_EQ(write(peer.Get(), answer.data(), answer.size()), ssize_t(answer.size()));

        // What can be a record is waited for.
        const bool waits = answer.size() < 5;
        // A record header has five bytes. The HTTP answer is longer and must be refused without a
        // time limit, while two bytes or none could still become a record. The peer stays open, so
        // only the 100 ms end that wait.
        socket->SetTimeouts(waits ? 100ms : 0ms, waits ? 100ms : 0ms);
        const Common::Error error = ThrownError([&] { CreateSSLClient(settings_, socket); });
        EXPECT_TRUE(error.FindByCode(0x30412));
    }
}

TEST_F(SSLClientTest, TakesNothingThatFollows) {
    const TlsServer server(GetOptions());
    const Common::Descriptor upstream = server.Connect();
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    const Common::Descriptor downstream(ends[1]);
    std::atomic<bool> adds_text = false;  // behind the server's record, at once
    // Passes bytes between client and server and can put plain text right behind a record. The
    // client must read no further than its record ends, or the next user of the socket would miss
    // that text.
    const std::jthread relay([&] {
        pollfd entries[] = {{upstream.Get(), POLLIN, 0}, {downstream.Get(), POLLIN, 0}};
        char buffer[20'000];
        while (poll(entries, 2, -1) > 0) {
            // The flag serves as an index: if the server has data, entry 0 is read and entry 1
            // written, otherwise the reverse.
            const bool from_server = entries[0].revents;
            // Five bytes stay free for "plain", which then goes out in the same write as the
            // record.
            ssize_t count = read(entries[!from_server].fd, buffer, sizeof(buffer) - 5);
            if (count <= 0) return;
            if (from_server && adds_text) count += std::string("plain").copy(buffer + count, 5);
            EXPECT_EQ(write(entries[from_server].fd, buffer, count), count);
        }
    });

    const auto socket = CreateInterruptibleSocket(Common::Descriptor(ends[0]), PipeSocketType);
    auto client = CreateSSLClient(settings_, socket);
    // This first exchange lets anything the server sends after the handshake pass, so that "plain"
    // lands behind the record with "last".
    WriteConsole(server, "first");
    EXPECT_EQ(Receive(*client, 100, true), "first");
    adds_text = true;
    WriteConsole(server, "last");
    EXPECT_EQ(Receive(*client, 4), "last");
    // The client goes, but the socket lives on in our own pointer and can be read without TLS.
    client.reset();
    EXPECT_EQ(Receive(*socket, 5), "plain");
    // The relay reads the end of the stream and returns; its thread is joined when the test ends.
    socket->ShutdownSend();
}

TEST_F(SSLClientTest, AnInterruptedRecordGoesOnLater) {
    const TlsServer server(GetOptions());
    const auto client = Connect(settings_, server);
    auto received = std::async([&] { return Receive(*client, 10); });
    WriteConsole(server, "12345");
    std::this_thread::sleep_for(50ms);
    // The waiting call asked for 10 bytes and returns the 5 it has. The connection stays usable,
    // and the rest arrives with the next call.
    client->Interrupt();
    EXPECT_EQ(received.get(), "12345");
    WriteConsole(server, "67890");
    EXPECT_EQ(Receive(*client, 5), "67890");
}

bool WaitForLog(const TlsServer& server, const std::string& text) {
    // Tries for about 10 seconds, 1000 times 10 ms, and opens the log anew each time to see what
    // was added.
    for (int i = 0; i < 1000; ++i) {
        std::ifstream file(server.GetLogPath());
        const std::string log(std::istreambuf_iterator<char>(file), {});
        if (log.find(text) != log.npos) return true;
        std::this_thread::sleep_for(10ms);
    }
    return false;
}

TEST_F(SSLClientTest, SaysGoodbyeUnlessThatWouldWait) {
    const TlsServer server(GetOptions() + "-state");
    const auto client = Connect(settings_, server);
    // A receiver is waiting during the shutdown, which must neither be held up by it nor end it.
    // The interrupt below does that.
    auto received = std::async([&] { return Receive(*client, 1); });
    client->ShutdownSend();
    // A second call must do no harm.
    client->ShutdownSend();
    EXPECT_TRUE(WaitForLog(server, "close notify"));
    client->Interrupt();
    EXPECT_EQ(received.get(), "");
    EXPECT_FALSE(Send(*client, "too late"));

    // The server stops to read when nobody reads from it.
    const TlsServer busy(GetOptions());
    const auto sender = Connect(settings_, busy);
    // Nobody reads the console of this server, so 20,000,000 bytes fill the buffers and the sender
    // gets stuck. The timeout below proves that it is, before the shutdown is tried.
    auto sent = std::async([&] { return Send(*sender, std::string(20'000'000, 'x')); });
    EXPECT_EQ(sent.wait_for(300ms), std::future_status::timeout);
    sender->ShutdownSend();
    sender->Interrupt();
    EXPECT_FALSE(sent.get());
}

TEST_F(SSLClientTest, RefusesANewHandshakeOnTheWay) {
    // TLS 1.3 has no renegotiation, hence 1.2. GetOptions is not used because -quiet would turn
    // off console commands such as R, which asks for a new handshake.
    const TlsServer server("-state -tls1_2 -cert " + GetPem());
    const auto client = Connect(settings_, server);
    auto received = std::async([&] { return Receive(*client, 1); });
    WriteConsole(server, "R\n");
    EXPECT_TRUE(WaitForLog(server, "no renegotiation"));
    EXPECT_EQ(received.get(), "");
}

// A server that can ask for new handshakes, and then reads none of the answers.
class DeafServer {
public:
    // Returns only after the handshake, so the client has to connect from another thread
    // meanwhile.
    DeafServer(Common::Descriptor descriptor, const std::string& certificate)
        : descriptor_(std::move(descriptor)),
          context_(SSL_CTX_new(TLS_server_method()), SSL_CTX_free) {
        SSL_CTX_use_certificate_file(context_.get(), certificate.c_str(), SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context_.get(), certificate.c_str(), SSL_FILETYPE_PEM);
        ssl_.reset(SSL_new(context_.get()));
        SSL_set_fd(ssl_.get(), descriptor_.Get());
        EXPECT_EQ(SSL_accept(ssl_.get()), 1);
    }

    // Sends the request without waiting for the client's answer. It needs TLS 1.2 or older, and
    // gives false once the connection can no longer be written.
    bool Ask() { return SSL_renegotiate(ssl_.get()) == 1 && SSL_do_handshake(ssl_.get()) == 1; }
    void Send(char byte) { EXPECT_EQ(SSL_write(ssl_.get(), &byte, 1), 1); }
    // One SSL_read gives data of one record at most, so the size shows how the client packed its
    // pieces.
    std::string ReceiveRecord() {
        char buffer[SSL3_RT_MAX_PLAIN_LENGTH];
        return {buffer, size_t(std::max(SSL_read(ssl_.get(), buffer, sizeof(buffer)), 0))};
    }
    // Takes bytes from the socket behind OpenSSL's back until none are left. Afterwards ssl_ can
    // no longer follow the client's records, so ReceiveRecord must not be called.
    void DropAnswers() const {
        char buffer[1000];
        while (recv(descriptor_.Get(), buffer, sizeof(buffer), MSG_DONTWAIT) > 0) {
        }
    }

private:
    // Members are destroyed in reverse order: the connection first, then its context, and the
    // descriptor is closed last.
    const Common::Descriptor descriptor_;
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context_;
    std::unique_ptr<SSL, decltype(&SSL_free)> ssl_{nullptr, SSL_free};
};

TEST_F(SSLClientTest, SendsSmallPiecesInOneRecord) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    auto accepted = std::async([&, descriptor = ends[1]] {
        return std::make_unique<DeafServer>(Common::Descriptor(descriptor), GetPem());
    });
    const auto client = CreateSSLClient(
        settings_, CreateInterruptibleSocket(Common::Descriptor(ends[0]), PipeSocketType));
    const auto server = accepted.get();
    const std::vector<uint8_t> text(SSL3_RT_MAX_PLAIN_LENGTH, 'a');
    const ConstBytes data(text);
    // The pieces have 19, 3 and 16,362 bytes, together 16,384, which is exactly what one record
    // can hold.
    EXPECT_TRUE(client->Send(data.first(19), data.first(3), data.subspan(22)));
    EXPECT_EQ(server->ReceiveRecord().size(), text.size());
}

TEST_F(SSLClientTest, KeepsFewAnswersForAPeerThatReadsNone) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    auto asked = std::async([&, descriptor = ends[1]] {
        // The server goes on writing after the client has left. SIGPIPE would then end the
        // process; blocked in this thread, it leaves Ask with a plain failure.
        sigset_t signals;
        sigemptyset(&signals);
        sigaddset(&signals, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &signals, nullptr);
        DeafServer server(Common::Descriptor(descriptor), GetPem());
        int count = 0;
        while (server.Ask()) ++count;
        return count;
    });
    auto client = CreateSSLClient(
        settings_, CreateInterruptibleSocket(Common::Descriptor(ends[0]), PipeSocketType));
    // The client gives up by itself when too many of its answers wait to be sent, so the call ends
    // without data.
    EXPECT_EQ(Receive(*client, 1), "");
    // Closing the connection makes Ask fail and ends the loop, so it must come before asked.get().
    client.reset();
    EXPECT_GT(asked.get(), 100);
}

TEST_F(SSLClientTest, WaitsForNobodyWithItsAnswers) {
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    const int smallest = 0;
    // The kernel raises 0 to its minimum. With so small a buffer, a few unread answers are enough
    // to block the client's writes.
    setsockopt(ends[0], SOL_SOCKET, SO_SNDBUF, &smallest, sizeof(smallest));
    auto accepted = std::async([&, descriptor = ends[1]] {
        return std::make_unique<DeafServer>(Common::Descriptor(descriptor), GetPem());
    });
    const auto client = CreateSSLClient(
        settings_, CreateInterruptibleSocket(Common::Descriptor(ends[0]), PipeSocketType));
    const auto server = accepted.get();

    // Now and then there is room for some answers, and never for all that wait.
    for (int round = 1; round <= 20; ++round) {
        for (int i = 0; i < 100; ++i) ASSERT_TRUE(server->Ask());
        server->Send('a');
        // Data must still get through while answers are stuck.
        EXPECT_EQ(Receive(*client, 1), "a");
        // Rounds 10 and 20 make room, so the client also has to go on with answers it had kept
        // back.
        if (round % 10 == 0) server->DropAnswers();
    }
    const auto start = std::chrono::steady_clock::now();
    client->ShutdownSend();
    EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST_F(SSLClientTest, RestartsOverTheSameSocket) {
    const TlsServer server(GetOptions()), next(GetOptions());
    const auto client = Connect(settings_, server);
    // Puts a connection to the other server under the descriptor number the client already uses.
    // The old connection is closed by this, and the temporary descriptor may go because the
    // duplicate stays.
    ASSERT_GE(dup2(next.Connect().Get(), client->GetDescriptor()), 0);
    // The new server knows nothing of the old session, so a full handshake is needed before the
    // text can arrive there.
    client->Restart();
    EXPECT_TRUE(Send(*client, "hello"));
    EXPECT_EQ(ReadConsole(next, 5), "hello");
}

}  // namespace
}  // namespace Network
