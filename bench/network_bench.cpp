// Messages between two agents against the same exchange over a plain loopback socket, and TLS
// against `openssl s_time`, both with `openssl s_server` on the other side.

#include <sched.h>
#include <signal.h>

#include <condition_variable>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <thread>

#include "core/common/exception.h"
#include "core/process/command.h"
#include "core/process/create_process.h"
#include "loopback.h"
#include "network/connection.h"
#include "network/session.h"
#include "network/sockets/connected_socket.h"
#include "network/tls/ssl_client.h"
#include "side_by_side.h"
#include "support/temporary_folder.h"

namespace {

using Bench::Compare;
using Bench::ConnectLoopback;
using Bench::Seconds;
using Bench::Time;
using namespace Network;

// Answers each request with its first byte.
struct Server final : Connectivity::ConnectionRequestHandler {
    void OnRequest(Connectivity::Connection& connection, uint64_t id,
                   Connectivity::Packet request) override {
        // first(1) needs a request of at least one byte; the sizes used below are 1 byte and 8
        // MiB.
        connection.SendReply(id, request.first(1));
    }
    void OnRequestKind2(Connectivity::Connection&, uint64_t, Connectivity::Packet) override {}
    void OnRequestAbandoned(Connectivity::Connection&, uint64_t) override {}
};

// Lets the calling thread sleep until its reply is there. One flag is enough because the next
// request goes out only after Wait has returned; with several in flight, two replies could merge
// into one.
class Caller final : public Connectivity::ReplyHandler {
public:
    void OnReply(Connectivity::Connection&, uint64_t, Connectivity::Packet) override {
        {
            const std::lock_guard lock(mutex_);
            has_reply_ = true;
        }
        replied_.notify_one();
    }
    void OnRequestSent(Connectivity::Connection&, uint64_t, uint64_t) override {}
    void Wait() {
        std::unique_lock lock(mutex_);
        // The flag also covers a reply that came before the wait began. Taking it resets it, so
        // the same object serves the next call.
        replied_.wait(lock, [this] { return std::exchange(has_reply_, false); });
    }

private:
    std::mutex mutex_;
    std::condition_variable replied_;
    bool has_reply_ = false;
};

// A request of this size there, a byte back.
void CompareCalls(const char* what, size_t size, int count, bool over_session) {
    const std::vector<uint8_t> data(size, 1);
    auto [client, server] = ConnectLoopback();
    // Declared outside the block below, so that the sessions last as long as the calls that run
    // over their channels.
    std::shared_ptr<Session> client_session, server_session;
    if (over_session) {
        std::shared_ptr<StreamSocket> accepted;
        std::mutex mutex;
        std::condition_variable arrived;
        client_session = CreateSession(client);
        // The callback holds references to locals of this block, which the wait below keeps alive
        // until a channel has come. It notifies with the lock held, so the waiting thread cannot
        // leave the block and destroy the condition variable while it is still in use.
        server_session = CreateSession(server, [&](auto channel, ConstBytes) {
            const std::lock_guard lock(mutex);
            accepted = channel;
            arrived.notify_one();
        });
        // From here on `client` and `server` are the two ends of a channel instead of the TCP
        // sockets, so the code after the block is the same for both cases.
        client = client_session->OpenChannel({}, true);
        std::unique_lock lock(mutex);
        arrived.wait(lock, [&] { return accepted != nullptr; });
        server = accepted;
    }
    Server handler;
    const auto far = Connectivity::CreateClientStreamSocketConnection(server, {});
    const auto near = Connectivity::CreateClientStreamSocketConnection(client, {});
    // Set before Start, so that no request can arrive without a handler. Only its address is
    // passed, so `handler` must outlive `far`; being declared earlier, it is destroyed later.
    far->SetConnectionRequestHandler(&handler);
    far->Start();
    near->Start();

    auto [plain, plain_peer] = ConnectLoopback();
    std::jthread echo([size, peer = plain_peer] {
        std::vector<uint8_t> received(size);
        // MSG_WAITALL gathers a whole request, however many segments it came in. A smaller count
        // means that the other end has closed or failed, and ends the thread.
        while (recv(peer->GetDescriptor(), received.data(), size, MSG_WAITALL) == ssize_t(size))
            send(peer->GetDescriptor(), received.data(), 1, MSG_NOSIGNAL);
    });
    const auto caller = std::make_shared<Caller>();
    Compare(
        what,
        [&] {
            return Time([&] {
                for (int i = 0; i < count; ++i) {
                    near->SendRequest(data, caller, 0);
                    caller->Wait();
                }
            });
        },
        [&] {
            return Time([&] {
                uint8_t byte;
                for (int i = 0; i < count; ++i) {
                    // A send may take fewer bytes than it was offered, as is likely with 8 MiB, so
                    // the next one goes on where the last one stopped.
                    for (size_t sent = 0; sent < size;)
                        sent += send(plain->GetDescriptor(), &data[sent], size - sent, 0);
                    recv(plain->GetDescriptor(), &byte, 1, MSG_WAITALL);
                }
            });
        });
    // Makes the recv of the echo thread return 0, which ends its loop. Without this the destructor
    // of the jthread would wait for it forever, as `plain` is destroyed only after `echo`.
    plain->ShutdownSend();
}

// `openssl s_server`, which serves the files of a folder.
class TlsServer {
public:
    // The files and the certificate have to be there before the server starts, since it reads them
    // from the folder it runs in.
    TlsServer() {
        const std::string folder = folder_.Path();
        std::ofstream(folder + "/small") << "x";
        std::ofstream(folder + "/large") << std::string(64 << 20, 'x');
        Run("cd " + folder +
            " && openssl req -x509 -newkey rsa:2048 -nodes -subj /CN=bench "
            "-keyout key.pem -out certificate.pem 2>/dev/null");
        // With exec the shell becomes openssl instead of starting it as a child, so the signal in
        // the destructor reaches the server itself.
        server_.SetCommandLine("cd " + folder + " && exec openssl s_server -accept " + kPort +
                               " -key key.pem -cert certificate.pem -WWW -tls1_2 -quiet");
        child_ = server_.Start();
        // The server needs a moment before it listens, so connecting is tried every 10 ms until it
        // works once.
        while (Common::CatchError([&] { Connect(); }))
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    ~TlsServer() {
        kill(child_, SIGTERM);
        server_.Wait();
    }

    std::shared_ptr<StreamSocket> Connect() const {
        return ConnectTcp(ResolveAddresses("127.0.0.1", AF_INET, std::stoi(kPort)).front());
    }

    // The time for one file; each takes a handshake of its own.
    Seconds FetchWithOurs(const std::string& name, int count) const {
        // With HTTP/1.0 the end of the connection marks the end of the file, so no length has to
        // be parsed: reading goes on until Receive returns false.
        const std::string request = "GET /" + name + " HTTP/1.0\r\n\r\n";
        std::vector<uint8_t> buffer(64 << 10);
        return Time([&] {
                   for (int i = 0; i < count; ++i) {
                       const auto client = CreateSSLClient({}, Connect());
                       client->Send(
                           {reinterpret_cast<const uint8_t*>(request.data()), request.size()});
                       while (client->Receive(buffer, {}, true)) {
                       }
                   }
               }) /
               count;
    }
    // s_time opens new connections for two seconds, and sed keeps two numbers of its summary. From
    // "500 connections in 2 real seconds" comes "500 2", and so 2 / 500 = 4 ms for each.
    Seconds FetchWithOpenSsl(const std::string& name) const {
        const std::string output =
            Run("openssl s_time -connect 127.0.0.1:" + std::string(kPort) + " -www /" + name +
                " -new -time 2 -tls1_2 2>&1 | sed -n 's/^\\([0-9]*\\) connections in \\([0-9.]*\\) "
                "real.*/\\1 \\2/p'");
        // Starting at 1 keeps the division defined when the output has no such line.
        int connections = 1;
        double seconds = 0;
        std::sscanf(output.c_str(), "%d %lf", &connections, &seconds);
        return Seconds(seconds / connections);
    }

private:
    static constexpr const char* kPort = "47631";

    static std::string Run(const std::string& command) {
        std::string output;
        Common::RunCommandCaptureOutput(output, command);
        return output;
    }

    // Declared first and so destroyed last, after the server that works in it has ended.
    const TemporaryFolder folder_;
    Common::Process server_;
    int child_;
};

// All threads, since some are used again. To wake one of another processor takes longer than a
// call, and the system leaves only those of the plain sockets on one.
void UseProcessors(int count) {
    cpu_set_t processors;
    CPU_ZERO(&processors);
    for (int i = 0; i < count; ++i) CPU_SET(i, &processors);
    // Each entry is named after a thread id, which sched_setaffinity accepts in place of a process
    // id. Threads started later inherit the mask of the thread that creates them.
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task"))
        sched_setaffinity(std::stoi(thread.path().filename()), sizeof(processors), &processors);
}

}  // namespace

int main() {
    Bench::PrintHead("request there, a byte back", "plain socket");
    CompareCalls("8 MiB", 8 << 20, 1, false);
    CompareCalls("8 MiB, in a session", 8 << 20, 1, true);
    UseProcessors(1);
    CompareCalls("a byte, 1,000 times", 1, 1'000, false);
    CompareCalls("a byte, 1,000 times, in a session", 1, 1'000, true);
    // Undone before the TLS part, because openssl would inherit the limit as a child process. Bits
    // beyond the processors that exist are ignored by the system.
    UseProcessors(CPU_SETSIZE);

    Bench::PrintHead("TLS 1.2", "s_time");
    const TlsServer server;
    Compare(
        "handshake and a byte", [&] { return server.FetchWithOurs("small", 500); },
        [&] { return server.FetchWithOpenSsl("small"); }, 3);
    Compare(
        "64 MiB", [&] { return server.FetchWithOurs("large", 10); },
        [&] { return server.FetchWithOpenSsl("large"); }, 3);
}
