#include "network/connection.h"

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <condition_variable>
#include <cstring>
#include <functional>
#include <future>
#include <map>
#include <mutex>
#include <thread>

#include "core/common/tracing.h"
#include "network/sockets/connected_socket.h"
#include "support/blocked_call.h"
#include "support/hex.h"
#include "support/thrown_error.h"

namespace Connectivity {
namespace {

using namespace std::chrono_literals;
using Network::StreamSocket;
using std::chrono::steady_clock;
using testing::ElementsAre;
using Bytes = std::vector<uint8_t>;

constexpr size_t kMore = 16 << 20;  // than any socket holds

std::string ToText(Packet data) { return {data.begin(), data.end()}; }
Packet ToPacket(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

Bytes MakePacket(uint8_t type, uint8_t id, std::string_view body = {}) {
    Bytes packet(body.begin(), body.end());
    packet.insert(packet.begin(), {2, 0, 0, 0, 0x3B, 0x5F, type, id, 0, 0, 0, 0, 0, 0, 0,
                                   static_cast<uint8_t>(body.size()), 0, 0, 0});
    return packet;
}

const Bytes kClientInfo = MakePacket(5, 1, {"\x08\0\0\0\x02\0\x01\x02", 8});

// Writes down what handlers are told, and does what the test wants on their thread.
class Log final : public ConnectionStatusHandler,
                  public ConnectionRequestHandler,
                  public ReplyHandler {
public:
    void OnDisconnect(Connection&) override { Add("disconnect"); }
    void OnError(Connection&, const Common::Error& error) override {
        Add("error " + Common::Utf8FromUtf16(error.GetMessage()));
    }
    void OnConnectionInfo(Connection&, const ConnectionInfo& info) override {
        Add("info " + std::to_string(info.IsAdministrator) + Hex({info.Version, info.Version + 2}));
    }
    void OnRequest(Connection& connection, uint64_t id, Packet request) override {
        Add("request", id, request);
        if (Answer) Answer(connection, id, request);
    }
    void OnRequestKind2(Connection&, uint64_t id, Packet request) override {
        Add("second kind", id, request);
    }
    void OnRequestAbandoned(Connection&, uint64_t id) override { Add("abandoned", id); }
    void OnReply(Connection&, uint64_t id, Packet reply) override { Add("reply", id, reply); }
    void OnRequestSent(Connection&, uint64_t id, uint64_t cookie) override {
        Add("sent", id, ToPacket(std::to_string(cookie)));
    }

    // Once there are so many, or nothing has come for long.
    std::vector<std::string> Wait(size_t count) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, 10s, [&] { return entries_.size() >= count; });
        return std::exchange(entries_, {});
    }

    std::function<void(Connection&, uint64_t, Packet)> Answer;

private:
    void Add(std::string entry) {
        const std::lock_guard lock(mutex_);
        entries_.push_back(std::move(entry));
        changed_.notify_all();
    }
    void Add(const char* event, uint64_t id, Packet body = {}) {
        Add(event + (" " + std::to_string(id)) + " " + ToText(body));
    }

    std::mutex mutex_;
    std::condition_variable changed_;
    std::vector<std::string> entries_;
};

struct Sockets {
    Sockets() {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        First = Network::CreateInterruptibleSocket(Common::Descriptor(ends[0]));
        Second = Network::CreateInterruptibleSocket(Common::Descriptor(ends[1]));
    }

    std::shared_ptr<StreamSocket> First, Second;
};

// A connection, and its peer as the bare end of the stream.
struct ConnectionToPeer {
    ConnectionToPeer() {
        Sockets sockets;
        Peer = std::move(sockets.Second);
        Peer->SetTimeouts(10s, 10s);
        Socket = sockets.First;
        Connection = CreateClientStreamSocketConnection(std::move(sockets.First), {});
        Connection->SetConnectionStatusHandler(Events.get());
        Connection->SetConnectionRequestHandler(Events.get());
    }

    bool Ask(std::string_view text) { return Connection->SendRequest(ToPacket(text), Events, 7); }

    std::string Read(size_t size) {
        Bytes bytes(size);
        bytes.resize(Peer->Receive(bytes));
        return Hex(bytes);
    }

    const std::shared_ptr<Log> Events = std::make_shared<Log>();
    std::weak_ptr<StreamSocket> Socket;
    std::shared_ptr<StreamSocket> Peer;
    std::shared_ptr<Connectivity::Connection> Connection;
};

TEST(Connection, CarriesRequestsAndRepliesBothWays) {
    ConnectionToPeer test;
    EXPECT_EQ(test.Read(27), Hex(kClientInfo));
    test.Connection->Start();
    test.Connection->Start();

    EXPECT_TRUE(test.Ask("why?"));
    EXPECT_THAT(test.Events->Wait(1), ElementsAre("sent 2 7"));
    EXPECT_EQ(test.Read(23), Hex(MakePacket(1, 2, "why?")));
    EXPECT_TRUE(test.Ask("what?"));
    EXPECT_TRUE(test.Connection->CancelRequest(3));
    EXPECT_TRUE(test.Connection->CancelRequest(99));
    EXPECT_TRUE(test.Connection->SendRequest({}, std::make_shared<Log>(), 0));  // is gone by now
    test.Read(24 + 19);
    for (const auto& packet :
         {MakePacket(3, 4), MakePacket(3, 3), MakePacket(3, 2, "so"), MakePacket(3, 2, "again"),
          MakePacket(77, 2), MakePacket(1, 200, "who?"), MakePacket(2, 1, "x"), MakePacket(4, 200)})
        EXPECT_TRUE(test.Peer->Send(packet));
    EXPECT_THAT(test.Events->Wait(5), ElementsAre("sent 3 7", "reply 2 so", "request 200 who?",
                                                  "second kind 1 x", "abandoned 200 "));

    EXPECT_TRUE(test.Connection->SendReply(200, ToPacket("me")));
    EXPECT_EQ(test.Read(21), Hex(MakePacket(3, 200, "me")));
}

TEST(Connection, KeepsWhatThePeerSaysOfItself) {
    const struct {
        std::string_view info;
        const char* event;
    } cases[] = {
        {{"\x08\0\0\0\x02\0\x05\x06", 8}, "info 005 06"},
        {{"\x07\0\0\0\x03\0\x01\x02", 8}, "info 005 06"},
        {{"\x08\0\0\0\x03\0\x01", 7}, "info 005 06"},
        {{"\x08\0\0\0\x01\0\x05\x06", 8}, "info 101 01"},
        {{"\x08\0\0\0\x03\0\x01\x02", 8}, "info 101 02"},
    };
    ConnectionToPeer test;
    test.Connection->Start();
    for (const auto& c : cases) {
        EXPECT_TRUE(test.Peer->Send(MakePacket(5, 1, c.info)));
        EXPECT_THAT(test.Events->Wait(1), ElementsAre(c.event));
    }
    EXPECT_TRUE(test.Connection->GetConnectionInfo().IsAdministrator);
}

TEST(Connection, EndsOnceWhereverThePeerIsCut) {
    const Bytes request = MakePacket(1, 9, "who?"), reply = MakePacket(3, 2, "me");
    Bytes stream = request;
    stream.insert(stream.end(), reply.begin(), reply.end());
    for (size_t size = 0; size <= stream.size(); ++size) {
        for (const bool is_reset : {false, true}) {
            ConnectionToPeer test;
            test.Connection->Start();
            ASSERT_TRUE(test.Ask("why?"));
            // What nobody has read when a socket closes resets the other end.
            if (!is_reset) test.Read(kClientInfo.size() + 23);
            test.Peer->Send(Packet(stream).first(size));
            test.Peer = nullptr;

            std::vector<std::string> expected{"sent 2 7"};
            if (size >= request.size()) expected.push_back("request 9 who?");
            if (size == stream.size()) expected.push_back("reply 2 me");
            expected.push_back("disconnect");
            EXPECT_EQ(test.Events->Wait(expected.size()), expected) << size << " " << is_reset;
            EXPECT_FALSE(test.Connection->IsConnected());
            EXPECT_FALSE(test.Ask("why?"));
            test.Connection = nullptr;
            EXPECT_TRUE(test.Socket.expired());
            EXPECT_THAT(test.Events->Wait(0), ElementsAre());
        }
    }
}

TEST(Connection, TracesWhatIsNoPacket) {
    struct Tracer final : Common::TraceLogic {
        Tracer() { RegisterTraceLogic(*this); }
        ~Tracer() override { UnregisterTraceLogic(*this); }
        void WriteText(int32_t, uint32_t, uint32_t, const Common::String&) override {}
        void WriteError(int32_t, const Common::Error& error) override { text = error.GetMessage(); }
        Common::String text;
    };
    const struct {
        uint8_t version, signature;
        const char16_t* text;
    } cases[] = {{1, 0x3B, u"Wrong Connectivity version!"},
                 {1, 0, u"Wrong Connectivity version!"},
                 {3, 0x3B, u"Wrong Connectivity version!"},
                 {3, 0, u"Wrong packet signature!"},
                 {2, 0, u"Wrong packet signature!"}};
    for (const auto& c : cases) {
        Tracer tracer;
        ConnectionToPeer test;
        test.Connection->Start();
        Bytes packet = MakePacket(1, 1);
        packet[0] = c.version;
        packet[4] = c.signature;
        test.Peer->Send(Packet(packet).first(15));  // no length is waited for
        EXPECT_THAT(test.Events->Wait(1), ElementsAre("disconnect"));
        test.Connection = nullptr;
        EXPECT_EQ(tracer.text, c.text);
    }
}

TEST(Connection, TakesNoMemoryForWhatIsOnlyAnnounced) {
    const auto get_peak = [] {
        rusage usage;
        getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss / 1024;
    };
    const auto peak = get_peak();
    for (const uint32_t size : {1u << 30, (1u << 30) + 1}) {
        ConnectionToPeer test;
        test.Connection->Start();
        Bytes packet = MakePacket(1, 1, "abc");
        std::memcpy(&packet[15], &size, sizeof(size));
        test.Peer->Send(packet);
        if (size == 1 << 30) test.Peer->ShutdownSend();  // the other is refused at once
        EXPECT_THAT(test.Events->Wait(1), ElementsAre("disconnect"));
    }
    EXPECT_LT(get_peak(), peak + 100);
}

TEST(Connection, TellsThePeerWhatNobodyWaitsForAnyMore) {
    ConnectionToPeer test;
    test.Connection->Start();
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(test.Ask(""));
    EXPECT_TRUE(test.Peer->Send(MakePacket(3, 3)));
    test.Events->Wait(5);
    test.Connection = nullptr;
    test.Read(kClientInfo.size() + 4 * 19);
    for (const uint8_t id : {2, 4, 5}) EXPECT_EQ(test.Read(19), Hex(MakePacket(4, id)));
    EXPECT_EQ(test.Read(1), "");

    // The calls of a broken connection come again over another one.
    ConnectionToPeer broken;
    broken.Connection->Start();
    broken.Ask("");
    broken.Peer->ShutdownSend();
    EXPECT_THAT(broken.Events->Wait(2), ElementsAre("sent 2 7", "disconnect"));
    broken.Connection = nullptr;
    broken.Read(kClientInfo.size() + 19);
    EXPECT_EQ(broken.Read(1), "");
}

TEST(Connection, IsntHeldUpByAPeerThatStopsReading) {
    {
        ConnectionToPeer test;
        test.Connection->Start();
        const std::string text(kMore, 'x');
        auto sent = BlockedCall([&] { return test.Ask(text); });
        EXPECT_TRUE(IsBlocked(sent));
        test.Connection->Close();
        EXPECT_FALSE(sent.get());
        EXPECT_FALSE(test.Connection->IsConnected());
        test.Connection = nullptr;
        EXPECT_THAT(test.Events->Wait(0), ElementsAre());
    }
    {
        ConnectionToPeer test;
        std::promise<void> begun;
        test.Events->Answer = [&](Connection& connection, uint64_t id, Packet) {
            begun.set_value();
            EXPECT_FALSE(connection.SendReply(id, Bytes(kMore)));
        };
        test.Connection->Start();
        EXPECT_TRUE(test.Ask(""));
        EXPECT_TRUE(test.Peer->Send(MakePacket(1, 1)));
        begun.get_future().wait();
        const auto start = steady_clock::now();
        test.Connection = nullptr;
        EXPECT_LT(steady_clock::now() - start, 5s);
    }
    {
        ConnectionToPeer test;
        EXPECT_TRUE(test.Ask(""));
        while (send(test.Socket.lock()->GetDescriptor(), "", 1, MSG_DONTWAIT) > 0) continue;
        const auto start = steady_clock::now();
        test.Connection = nullptr;
        EXPECT_LT(steady_clock::now() - start, 5s);
    }
}

TEST(Connection, OutlivesNothingThatAHandlerDoes) {
    {
        ConnectionToPeer test;
        std::promise<void> is_gone;
        test.Events->Answer = [&](auto&&...) {
            test.Connection = nullptr;
            is_gone.set_value();
        };
        test.Connection->Start();
        EXPECT_TRUE(test.Peer->Send(MakePacket(1, 1), MakePacket(1, 2)));
        test.Read(kClientInfo.size());
        EXPECT_EQ(test.Read(1), "");
        is_gone.get_future().wait();
        EXPECT_THAT(test.Events->Wait(1), ElementsAre("request 1 "));
        while (!test.Socket.expired()) std::this_thread::yield();
    }
    {
        ConnectionToPeer test;
        test.Events->Answer = [](auto&&...) { throw std::runtime_error("is lost"); };
        test.Connection->Start();
        EXPECT_TRUE(test.Ask(""));
        EXPECT_TRUE(test.Peer->Send(MakePacket(1, 1)));
        EXPECT_THAT(test.Events->Wait(4),
                    ElementsAre("sent 2 7", "request 1 ", "error is lost", "disconnect"));
    }
    {
        ConnectionToPeer test;
        std::promise<void> begun, end;
        test.Events->Answer = [&](auto&&...) {
            begun.set_value();
            end.get_future().wait();
        };
        test.Connection->Start();
        EXPECT_TRUE(test.Peer->Send(MakePacket(1, 1)));
        begun.get_future().wait();
        auto set = BlockedCall(
            [&] { return test.Connection->SetConnectionRequestHandler(nullptr), true; });
        EXPECT_TRUE(IsBlocked(set));
        end.set_value();
        EXPECT_TRUE(set.get());
        EXPECT_TRUE(test.Peer->Send(MakePacket(1, 2)));
        EXPECT_TRUE(test.Peer->Send(kClientInfo));
        EXPECT_THAT(test.Events->Wait(2), ElementsAre("request 1 ", "info 001 02"));
    }
}

TEST(Connection, CarriesManyCallsAtOnce) {
    Sockets sockets;
    const auto caller = CreateClientStreamSocketConnectionCheckAdminAtSource(sockets.First);
    const auto server = CreateClientStreamSocketConnection(sockets.Second, {});
    Log requests, infos;
    requests.Answer = [](Connection& connection, uint64_t id, Packet request) {
        EXPECT_TRUE(connection.SendReply(id, request));
    };
    server->SetConnectionRequestHandler(&requests);
    server->SetConnectionStatusHandler(&infos);
    caller->Start();
    server->Start();
    const bool is_administrator = Security::GetEffectiveToken().TestFlagBit3();
    EXPECT_THAT(infos.Wait(1), ElementsAre(is_administrator ? "info 101 02" : "info 001 02"));

    // Each takes its own replies, in whatever order they come.
    struct Caller final : ReplyHandler {
        void OnReply(Connection&, uint64_t, Packet reply) override {
            Reply.set_value(ToText(reply));
        }
        void OnRequestSent(Connection&, uint64_t, uint64_t) override {}
        std::promise<std::string> Reply;
    };
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 6; ++thread) {
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 100; ++i) {
                const size_t size = i % 50 ? i * i : (thread + 1) * 1'000'000;
                const std::string text(size, static_cast<char>('a' + thread));
                const auto handler = std::make_shared<Caller>();
                EXPECT_TRUE(caller->SendRequest(ToPacket(text), handler, 0));
                EXPECT_TRUE(handler->Reply.get_future().get() == text);
            }
        });
    }
}

TEST(Connection, TellsAboutItsUser) {
    ConnectionToPeer test;
    EXPECT_EQ(ThrownError([&] { test.Connection->GetUserInfo(); }).GetCode(), 0x2740003);

    const Security::Token user = Security::GetProcessToken();
    ConnectionInfo info;
    info.IsElevated = true;
    auto asked =
        CreateClientStreamSocketConnection(Sockets().First, info, user)->GetUserInfo()->Clone();
    Common::String text;
    bool answer = false;
    EXPECT_FALSE(asked->GetTokenString1(text));
    EXPECT_EQ(text, user.GetFirstText());
    EXPECT_FALSE(asked->IsAdministrator(answer));
    EXPECT_TRUE(answer);
    EXPECT_FALSE(asked->GetAdministratorFlag(answer));
    EXPECT_FALSE(answer);
    void* token = nullptr;
    EXPECT_FALSE(asked->CopyToken(token));
    EXPECT_EQ(token, user.GetHandle().get());
    Security_DecRefCount(static_cast<SecurityToken*>(token));
}

}  // namespace
}  // namespace Connectivity
