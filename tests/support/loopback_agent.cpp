/*
 * Plays the server's side of the agent protocol on a listening socket. One thread accepts clients
 * and gives each a thread of its own, which answers frames in a loop, may switch the connection to
 * TLS, and finishes with a log-on, after which the handler can get the stream. The mutex guards
 * the log of log-ons and the weak references to sockets, through which the destructor wakes
 * threads that still wait for a client. The destructor joins the threads before the members they
 * use go away.
 */
#include "support/loopback_agent.h"

#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <poll.h>
#include <signal.h>

#include <cstring>

#include "core/text/utf16.h"
#include "network/sockets/connected_socket.h"

using namespace Network;

namespace {

// Copies the value as it lies in memory, so numbers go out in the byte order of this machine; a
// uint16_t adds two bytes.
void Append(std::vector<uint8_t>& bytes, const auto& value) {
    const size_t end = bytes.size();
    bytes.resize(end + sizeof(value));
    std::memcpy(&bytes[end], &value, sizeof(value));
}

// The server's end of TLS; a blocking socket beneath.
class TlsServer final : public StreamSocket {
public:
    TlsServer(std::shared_ptr<StreamSocket> socket, const std::string& certificate)
        : socket_(std::move(socket)), context_(SSL_CTX_new(TLS_server_method()), SSL_CTX_free) {
        // Anonymous cipher suites need security level 0 and must be named in the list. TLS 1.3 has
        // none of them, hence the limit to 1.2, and their key exchange may need the automatic DH
        // parameters.
        SSL_CTX_set_security_level(context_.get(), 0);
        SSL_CTX_set_max_proto_version(context_.get(), TLS1_2_VERSION);
        SSL_CTX_set_dh_auto(context_.get(), 1);
        SSL_CTX_set_cipher_list(context_.get(), "ALL:aNULL");
        if (!certificate.empty()) {
            SSL_CTX_use_certificate_chain_file(context_.get(), certificate.c_str());
            SSL_CTX_use_PrivateKey_file(context_.get(), certificate.c_str(), SSL_FILETYPE_PEM);
        }
        ssl_.reset(SSL_new(context_.get()));
        // OpenSSL uses the descriptor directly but does not own it, so socket_ must live as long
        // as the session.
        SSL_set_fd(ssl_.get(), socket_->GetDescriptor());
        // The handshake runs here and blocks until it ends. Failure does not throw: Send then
        // returns false for any data, and Receive returns 0.
        is_open_ = SSL_accept(ssl_.get()) == 1;
    }

    bool SetNoDelay(bool) override { return true; }
    bool Send(ConstBytes first, ConstBytes second, ConstBytes third) override {
        // One lock covers the three pieces, so those of two senders do not mix. Empty pieces are
        // skipped because SSL_write gives no success for zero bytes, which would count as a
        // failure.
        const std::lock_guard lock(mutex_);
        for (const ConstBytes piece : {first, second, third})
            if (!piece.empty() &&
                (!is_open_ || SSL_write(ssl_.get(), piece.data(), piece.size()) <= 0))
                return false;
        return true;
    }
    // Fills the first buffer, then the second, and returns early on an end or error with the bytes
    // so far. If partial is set, one successful read is enough: with buffers of 4 and 10 bytes it
    // returns at most 4.
    size_t Receive(MutableBytes first, MutableBytes second, bool partial) override {
        size_t received = 0;
        for (MutableBytes piece : {first, second}) {
            while (!piece.empty()) {
                const int count = is_open_ ? Read(piece) : 0;
                if (count <= 0) return received;
                received += count;
                piece = piece.subspan(count);
                if (partial) return received;
            }
        }
        return received;
    }
    bool Interrupt() override { return socket_->Interrupt(); }
    void ShutdownSend() override { socket_->ShutdownSend(); }
    void Serialize(std::vector<uint8_t>&, Common::Descriptor&) override {}
    int GetDescriptor() const override { return socket_->GetDescriptor(); }
    uint32_t GetType() const override { return socket_->GetType(); }

private:
    // Waits for data without the lock, so that others can send.
    int Read(MutableBytes buffer) {
        pollfd source = {socket_->GetDescriptor(), POLLIN, 0};
        // The first pass does not wait; later ones wait in the loop's step, where the lock is
        // released. SSL_has_pending is asked first because bytes that OpenSSL has already taken
        // from the socket are invisible to poll.
        for (;; poll(&source, 1, -1)) {
            const std::lock_guard lock(mutex_);
            if (SSL_has_pending(ssl_.get()) || poll(&source, 1, 0) != 0)
                return SSL_read(ssl_.get(), buffer.data(), buffer.size());
        }
    }

    const std::shared_ptr<StreamSocket> socket_;
    std::mutex mutex_;  // OpenSSL has no lock of its own
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context_;
    std::unique_ptr<SSL, decltype(&SSL_free)> ssl_{nullptr, SSL_free};
    bool is_open_;
};

}  // namespace

LoopbackAgent::LoopbackAgent(Settings settings, Handler handler)
    : settings_(std::move(settings)),
      handler_(std::move(handler)),
      listener_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const SocketAddress any = ResolveAddresses(settings_.Address).front();
    EXPECT_EQ(bind(listener_.Get(), any.Get(), any.GetLength()), 0);
    EXPECT_EQ(listen(listener_.Get(), 100), 0);
    sockaddr_storage bound;
    socklen_t length = sizeof(bound);
    // The system picks the port, so the address is read back for GetAddress, MakeEntry and the
    // browse reply.
    getsockname(listener_.Get(), reinterpret_cast<sockaddr*>(&bound), &length);
    address_ = SocketAddress(reinterpret_cast<sockaddr*>(&bound), length);

    // Started last, since the connections it serves read the address and the settings.
    acceptor_ = std::jthread([this] {
        for (;;) {
            Common::Descriptor socket(accept4(listener_.Get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (!socket) return;
            // Only this thread touches connections_ until the destructor has joined it, so no lock
            // is needed. The shared pointer lets the lambda, whose captures are const, still move
            // the descriptor out.
            connections_.emplace_back(
                [this, socket = std::make_shared<Common::Descriptor>(std::move(socket))] {
                    Serve(std::move(*socket));
                });
        }
    });
}

LoopbackAgent::~LoopbackAgent() {
    // Makes accept4 fail, which ends the acceptor; once it is joined, connections_ no longer
    // grows.
    shutdown(listener_.Get(), SHUT_RDWR);
    acceptor_.join();
    {
        const std::lock_guard lock(mutex_);
        for (const auto& weak : sockets_)
            if (const auto socket = weak.lock()) shutdown(socket->GetDescriptor(), SHUT_RDWR);
    }
    // Destroying the threads joins them, so this waits until each handler has returned.
    connections_.clear();
}

std::shared_ptr<ComputerEntry> LoopbackAgent::MakeEntry(const ComputerBrowserConfig& config) {
    auto entry = std::make_shared<ComputerEntry>(settings_.Name, 1, config);
    entry->Addresses = {{address_, settings_.ServerFlags, settings_.Services}};
    entry->UserName = settings_.UserName;
    entry->Password = settings_.Password;
    return entry;
}

std::vector<std::string> LoopbackAgent::GetLogons() const {
    const std::lock_guard lock(mutex_);
    return logons_;
}

void LoopbackAgent::Serve(Common::Descriptor descriptor) {
    // OpenSSL may write to a client that has gone.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    const auto plain = CreateInterruptibleSocket(std::move(descriptor));
    {
        const std::lock_guard lock(mutex_);
        // The plain socket is registered even if TLS follows, as both use the same descriptor and
        // shutting it down ends either.
        sockets_.push_back(plain);
    }
    Connection connection(plain);
    const char* transport = "plain";
    while (const auto frame = ReadFrame(connection)) {
        std::vector<uint8_t> answer;
        switch (frame->Type) {
            case 0: {
                const uint8_t result = LogOn(frame->Body, transport);
                SendFrame(connection, 0, std::vector<uint8_t>{result, 0, 0});
                if (result != 0) return;
                // The body has this byte, because LogOn gives 0 only for requests of at least 7
                // bytes. A probe ends here without the handler. Otherwise the handler gets the
                // connection's current socket, or the plain one if only the log-on is to be
                // encrypted.
                const bool is_probe = frame->Body[0];
                if (!is_probe && handler_)
                    handler_(settings_.EncryptsData ? connection.DetachSocket() : plain);
                return;
            }
            case 2:
                // Without the TLS flag the refusal leaves the connection open, so the client can
                // go on in plain.
                if (!(settings_.ServerFlags & 4)) {
                    SendFrame(connection, 0, {});
                    break;
                }
                answer = {settings_.Policy.Encryption == Demand::Required, settings_.CanEncrypt};
                SendFrame(connection, 2, answer);
                // The answer has to leave in plain before this, as the constructor waits for the
                // client's handshake.
                connection.ResetSocket(std::make_shared<TlsServer>(plain, settings_.Certificate));
                transport = "TLS";
                break;
            case 3:
                SendFrame(connection, 3, MakeBrowseReply());
                break;
            case 4:
                Append(answer, EncodeEncryptionFlags(settings_.Policy));
                SendFrame(connection, 4, answer);
                break;
            default:
                return;
        }
    }
}

std::vector<uint8_t> LoopbackAgent::MakeBrowseReply() const {
    const std::u16string& name = settings_.Name;
    std::vector<uint16_t> services;
    uint16_t group = 0;
    for (const auto& [id, versions] : settings_.Services) {
        // Each step to a higher group is marked by a triple that starts with 0xFFFF; going from
        // group 0 to 2 adds two. The group never falls, so services must come with rising groups
        // in the order of their ids.
        for (; group < versions.Group; ++group) services.insert(services.end(), {0xFFFF, 0, 0});
        services.insert(services.end(), {id, versions.MinVersion, versions.MaxVersion});
    }
    constexpr uint16_t kHeaderSize = 20;
    const uint16_t name_size = static_cast<uint16_t>(name.size());
    // Counts the ten header values, the name and the services, but not the leading byte or this
    // size itself. The name "loopback" and one service of group 0 give 20 + 16 + 6 = 42, with the
    // services at offset 36.
    const size_t size = kHeaderSize + 2 * name.size() + 2 * services.size();
    std::vector<uint8_t> body{1};  // found
    Append(body, static_cast<uint16_t>(size));
    for (const uint16_t value :
         {uint16_t{0}, uint16_t{0}, address_.GetPort(), uint16_t(settings_.ServerFlags),
          uint16_t{1}, uint16_t{0}, kHeaderSize, name_size, uint16_t(kHeaderSize + 2 * name_size),
          uint16_t(services.size() / 3)})
        Append(body, value);
    for (const char16_t unit : name) Append(body, unit);
    for (const uint16_t value : services) Append(body, value);
    return body;
}

uint8_t LoopbackAgent::LogOn(const std::vector<uint8_t>& request, const char* transport) {
    constexpr uint8_t kRejected = 2;
    if (request.size() < 7) return kRejected;
    uint16_t sizes[3];  // of the services, the method, the token
    std::memcpy(sizes, &request[1], sizeof(sizes));
    // The first byte and three sizes make 7 bytes, then come services and token: with 6 and 14
    // bytes the request must have 27. A malformed request is rejected without being logged.
    if (request.size() != 7u + sizes[0] + sizes[2]) return kRejected;
    std::u16string token(sizes[2] / 2, u'\0');
    std::memcpy(token.data(), &request[7 + sizes[0]], token.size() * 2);

    // The token holds user and password, each ended by a zero, so c_str() cuts it after the user.
    const std::u16string user = token.c_str();
    const std::lock_guard lock(mutex_);
    logons_.push_back(std::string(transport) + (request[0] ? " probe " : " open ") +
                      Common::Utf8FromUtf16(user.c_str()));
    // User "ann" with password "pw" makes 7 units, zeros included. An empty token gets the
    // configured result as well, which may itself be a refusal.
    const std::u16string expected = settings_.UserName + u'\0' + settings_.Password + u'\0';
    return token.empty() || token == expected ? settings_.Result : kRejected;
}
