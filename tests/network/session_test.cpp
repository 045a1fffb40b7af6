#include "network/session.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <future>
#include <map>
#include <numeric>
#include <random>
#include <thread>

#include "network/session_keep_alive.h"
#include "network/sockets/connected_socket.h"

namespace Network {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

std::pair<std::shared_ptr<StreamSocket>, std::shared_ptr<StreamSocket>> MakeSockets() {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
    return {CreateInterruptibleSocket(Common::Descriptor(ends[0])),
            CreateInterruptibleSocket(Common::Descriptor(ends[1]))};
}

ConstBytes Bytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string Receive(StreamSocket& socket, size_t size, bool partial = false) {
    std::string text(size, '\0');
    text.resize(socket.Receive({reinterpret_cast<uint8_t*>(text.data()), size}, {}, partial));
    return text;
}

// Time runs a thousand times faster for it.
class HurriedSocket final : public StreamSocket {
public:
    explicit HurriedSocket(std::shared_ptr<StreamSocket> socket) : socket_(std::move(socket)) {}

    void SetTimeouts(std::chrono::milliseconds send, std::chrono::milliseconds receive) override {
        socket_->SetTimeouts(send / 1000, receive / 1000);
    }
    bool SetNoDelay(bool on) override { return socket_->SetNoDelay(on); }
    bool Send(ConstBytes first, ConstBytes second, ConstBytes third) override {
        return socket_->Send(first, second, third);
    }
    size_t Receive(MutableBytes first, MutableBytes second, bool partial) override {
        return socket_->Receive(first, second, partial);
    }
    bool Interrupt() override { return socket_->Interrupt(); }
    void ShutdownSend() override { socket_->ShutdownSend(); }
    void Serialize(std::vector<uint8_t>&, Common::Descriptor&) override {}
    int GetDescriptor() const override { return socket_->GetDescriptor(); }
    uint32_t GetType() const override { return socket_->GetType(); }

private:
    const std::shared_ptr<StreamSocket> socket_;
};

// Two ends; channels that the first one opens arrive at the second.
struct Sessions {
    Sessions() {
        auto [first, second] = MakeSockets();
        First = CreateSession(std::make_shared<HurriedSocket>(first));
        Second = CreateSession(second, [this](auto channel, ConstBytes data) {
            const std::lock_guard lock(Mutex);
            Accepted.emplace(std::string(data.begin(), data.end()), std::move(channel));
            Arrived.notify_all();
        });
    }
    ~Sessions() { Second->Close(); }  // its handler uses what follows

    std::shared_ptr<StreamSocket> Accept(const std::string& name) {
        std::unique_lock lock(Mutex);
        Arrived.wait(lock, [&] { return Accepted.contains(name); });
        return Accepted.extract(name).mapped();
    }

    std::shared_ptr<Session> First, Second;
    std::mutex Mutex;
    std::map<std::string, std::shared_ptr<StreamSocket>> Accepted;
    std::condition_variable Arrived;
};

// A peer that writes packets by hand.
struct RawPeer {
    RawPeer() {
        auto [socket, peer] = MakeSockets();
        Tested = CreateSession(socket);
        Peer = peer;
        Peer->SetTimeouts(10s, 10s);
    }

    void Send(uint16_t type, uint32_t length, std::string body) {
        std::string packet(reinterpret_cast<const char*>(&type), 2);
        packet.append(reinterpret_cast<const char*>(&length), 4).append(body);
        EXPECT_TRUE(Peer->Send(Bytes(packet)));
    }

    // A channel that the peer has accepted. Both ends give it the same number.
    std::shared_ptr<StreamSocket> Open() {
        auto opened = std::async([this] { return Tested->OpenChannel({}, true); });
        const std::string id = Receive(*Peer, 10).substr(6);
        Send(3, 8, id + id);
        return opened.get();
    }

    std::shared_ptr<Session> Tested;
    std::shared_ptr<StreamSocket> Peer;
};

const std::string kOne("\1\0\0\0", 4), kSeven("\7\0\0\0", 4);

TEST(Session, ChannelsCarryBytesBothWays) {
    Sessions sessions;
    const auto channel = sessions.First->OpenChannel(Bytes("files"), false);
    EXPECT_TRUE(
        channel->Send(Bytes("ear"), Bytes("l"), Bytes("y")));  // perhaps before it is accepted
    const auto peer = sessions.Accept("files");
    EXPECT_TRUE(channel->Send(Bytes(" data")));
    EXPECT_EQ(Receive(*peer, 4), "earl");
    EXPECT_EQ(Receive(*peer, 6), "y data");
    EXPECT_TRUE(peer->Send(Bytes("answer")));
    EXPECT_EQ(Receive(*channel, 100, true).substr(0, 1), "a");

    channel->ShutdownSend();
    EXPECT_FALSE(channel->Send(Bytes("more")));
    EXPECT_EQ(Receive(*peer, 1), "");
    EXPECT_TRUE(peer->Send(Bytes("!")));
}

TEST(Session, AChannelThatNobodyTakesIsClosed) {
    auto [first, second] = MakeSockets();
    const auto session = CreateSession(first), without_handler = CreateSession(second);
    const auto channel = session->OpenChannel({}, true);
    ASSERT_TRUE(!channel || Receive(*channel, 1).empty());
    EXPECT_FALSE(session->OpenChannel(std::vector<uint8_t>(253), false));
}

TEST(Session, ClosingLosesNothingThatWasSent) {
    Sessions sessions;
    for (int i = 0; i < 50; ++i) {
        const std::string name = std::to_string(i);
        sessions.First->OpenChannel(Bytes(name), false)->Send(Bytes(name + " data"));
        const auto peer = sessions.Accept(name);
        EXPECT_EQ(Receive(*peer, 100), name + " data");
        EXPECT_FALSE(peer->Send(Bytes("x")));
    }
}

TEST(Session, ManyChannelsShareIt) {
    Sessions sessions;
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&, i] {
            const std::string name = std::to_string(i);
            std::mt19937 random(i);
            const auto channel = sessions.First->OpenChannel(Bytes(name), false);
            const auto peer = sessions.Accept(name);
            std::jthread echo([&] {
                for (std::string data; !(data = Receive(*peer, 50'000, true)).empty();)
                    EXPECT_TRUE(peer->Send(Bytes(data)));
                peer->ShutdownSend();
            });
            for (int round = 0; round < 200; ++round) {
                std::string data(random() % (round % 20 ? 2'000 : 600'000), '\0');
                std::ranges::generate(data, [&] { return static_cast<char>(random()); });
                const size_t half = data.size() / 2;
                ASSERT_TRUE(channel->Send(Bytes(data).first(half), Bytes(data).subspan(half)));
                ASSERT_EQ(Receive(*channel, data.size()), data);
            }
            channel->ShutdownSend();
            EXPECT_EQ(Receive(*channel, 1), "");
        });
    }
}

TEST(Session, InterruptEndsOneWaitAndAfterAShutdownAll) {
    Sessions sessions;
    const auto channel = sessions.First->OpenChannel(Bytes("x"), true);
    const auto peer = sessions.Accept("x");
    EXPECT_FALSE(channel->Interrupt());  // nobody receives; the next one is not concerned
    peer->Send(Bytes("12"));
    EXPECT_EQ(Receive(*channel, 2), "12");

    auto received = std::async([&] { return Receive(*channel, 2); });
    while (!channel->Interrupt()) std::this_thread::yield();
    EXPECT_EQ(received.get(), "");
    peer->Send(Bytes("34"));
    EXPECT_EQ(Receive(*channel, 2), "34");

    received = std::async([&] { return Receive(*channel, 2); });
    std::this_thread::sleep_for(10ms);
    channel->ShutdownSend();
    channel->Interrupt();
    EXPECT_EQ(received.get(), "");
    peer->Send(Bytes("56"));
    EXPECT_EQ(Receive(*channel, 2), "");

    channel->SetTimeouts({}, 10ms);
    const auto other = sessions.First->OpenChannel(Bytes("y"), true);
    other->SetTimeouts({}, 10ms);
    EXPECT_EQ(Receive(*other, 1), "");
    EXPECT_FALSE(other->Send(Bytes("x")));
}

// What nobody will read any more doesn't take the place of what others wait for.
TEST(Session, AnEndedChannelHoldsUpNobodyElse) {
    Sessions sessions;
    const auto ended = sessions.First->OpenChannel(Bytes("x"), true);
    const auto other = sessions.First->OpenChannel(Bytes("y"), true);
    const auto its_peer = sessions.Accept("x"), other_peer = sessions.Accept("y");
    const std::vector<uint8_t> data(70 << 20);  // more than a session keeps
    auto sent = std::async([&] { return its_peer->Send(data); });
    EXPECT_EQ(Receive(*ended, 1).size(), 1u);
    ended->ShutdownSend();
    ended->Interrupt();
    EXPECT_TRUE(sent.get());
    EXPECT_TRUE(other_peer->Send(Bytes("here")));
    EXPECT_EQ(Receive(*other, 4), "here");
}

// A peer can't get around the limit by closing each channel that it has filled.
TEST(Session, KeepsNoMoreThanItsUsersWillRead) {
    Sessions sessions;
    sessions.First->OpenChannel(Bytes("x"), true)->Send(std::vector<uint8_t>(60 << 20));
    const auto filled = sessions.Accept("x");
    const auto channel = sessions.First->OpenChannel(Bytes("y"), true);
    auto sent = std::async([&] { return channel->Send(std::vector<uint8_t>(10 << 20)); });
    EXPECT_EQ(sent.wait_for(200ms), std::future_status::timeout);
    filled->ShutdownSend();
    filled->Interrupt();
    EXPECT_TRUE(sent.get());
}

TEST(Session, ItsEndWakesEverybody) {
    Sessions sessions;
    const auto channel = sessions.First->OpenChannel(Bytes("x"), true);
    const auto peer = sessions.Accept("x");
    peer->Send(Bytes("last"));
    auto received = std::async([&] { return Receive(*peer, 1); });
    EXPECT_EQ(Receive(*channel, 1), "l");
    sessions.Second->Close();
    EXPECT_EQ(received.get(), "");
    EXPECT_EQ(Receive(*channel, 100), "ast");
    EXPECT_FALSE(channel->Send(Bytes("x")));
    EXPECT_FALSE(sessions.First->SendKeepAlive());
    EXPECT_FALSE(sessions.First->OpenChannel({}, false));
}

// The user's end of a channel is all that keeps the session.
TEST(Session, LivesWhileItsChannelsDo) {
    Sessions sessions;
    auto channel = sessions.First->OpenChannel(Bytes("x"), true);
    const auto peer = sessions.Accept("x");
    sessions.First.reset();
    EXPECT_TRUE(channel->Send(Bytes("data")));
    EXPECT_EQ(Receive(*peer, 4), "data");
    channel.reset();
    EXPECT_EQ(Receive(*peer, 1), "");
}

TEST(Session, EndsWhenThePeerBreaksARule) {
    const struct {
        const char* what;
        uint16_t type;
        uint32_t length;
        std::string body;
    } cases[] = {
        {"end with a length", 1, 100, ""},
        {"unknown type", 8, 4, kOne},
        {"open with id 0", 2, 4, std::string(4, '\0')},
        {"small body too long", 2, 257, std::string(257, 'x')},
        {"small body too short", 5, 3, "abc"},
        {"data without id", 6, 3, "abc"},
        {"accepts what was never opened", 3, 8, kSeven + kSeven},
        {"close with more", 5, 8, kOne + kOne},
    };
    for (const auto& c : cases) {
        RawPeer peer;
        peer.Send(c.type, c.length, c.body);
        while (!Receive(*peer.Peer, 100, true).empty()) {
        }
        EXPECT_FALSE(peer.Tested->SendKeepAlive()) << c.what;
    }
}

TEST(Session, GoesOnWithPacketsForChannelsThatAreGone) {
    RawPeer peer;
    peer.Send(6, 8, kSeven + "data");
    peer.Send(4, 4, kSeven);
    peer.Send(5, 4, kSeven);
    peer.Send(7, 4, std::string(4, '\0'));
    peer.Send(2, 6, kSeven + "hi");  // accepted, and closed since nobody takes it
    const std::string one = kOne;
    EXPECT_EQ(Receive(*peer.Peer, 24), std::string("\3\0\x8\0\0\0", 6) + one + kSeven +
                                           std::string("\5\0\4\0\0\0", 6) + one);
}

TEST(Session, SaysGoodbye) {
    RawPeer peer;
    peer.Tested->Close();
    EXPECT_EQ(Receive(*peer.Peer, 100), std::string("\1\0\0\0\0\0", 6));

    RawPeer other;
    auto channel = other.Open();
    other.Tested.reset();
    channel->SetTimeouts(1s, {});
    EXPECT_TRUE(channel->Send(Bytes("bye")));
    channel.reset();
    EXPECT_EQ(Receive(*other.Peer, 100), std::string("\6\0\7\0\0\0", 6) + kOne + "bye" +
                                             std::string("\5\0\4\0\0\0", 6) + kOne +
                                             std::string("\1\0\0\0\0\0", 6));
}

// Neither side's memory depends on what the other one announces, and what is there can be read.
TEST(Session, ReadsABodyWhileItArrives) {
    RawPeer peer;
    const auto channel = peer.Open();
    ASSERT_TRUE(channel);
    peer.Send(6, 0xFFFFFFFF, kOne + "begin");
    EXPECT_EQ(Receive(*channel, 5), "begin");
    peer.Peer.reset();
    EXPECT_EQ(Receive(*channel, 5), "");
}

TEST(Session, APeerThatReadsNothingHoldsUpNobodyElse) {
    RawPeer peer;
    const auto channel = peer.Open();
    ASSERT_TRUE(channel);
    auto sent = std::async([&] { return channel->Send(std::vector<uint8_t>(10'000'000)); });
    std::this_thread::sleep_for(20ms);
    const auto start = steady_clock::now();
    EXPECT_TRUE(peer.Tested->SendKeepAlive());
    peer.Tested->OpenChannel({}, false).reset();
    channel->ShutdownSend();
    channel->Interrupt();  // cuts the packet, so the session ends
    EXPECT_FALSE(sent.get());
    peer.Tested->Close();
    EXPECT_LT(steady_clock::now() - start, 5s);
}

// Whoever doesn't read holds up the others, but nobody takes him for dead.
TEST(Session, AReaderMayRest) {
    Sessions sessions;
    const auto channel = sessions.First->OpenChannel(Bytes("x"), true);
    const auto peer = sessions.Accept("x");
    const std::vector<uint8_t> data(70 << 20);  // more than a session keeps
    auto sent = std::async([&] { return channel->Send(data); });
    std::this_thread::sleep_for(400ms);
    EXPECT_EQ(Receive(*peer, data.size()).size(), data.size());
    EXPECT_TRUE(sent.get());
}

// It doesn't wait for another one's packet then, nor cut it.
TEST(Session, AChannelKeepsToItsTime) {
    RawPeer peer;
    const auto channel = peer.Open(), hurried = peer.Open();
    const std::vector<uint8_t> data(10'000'000);
    auto sent = std::async([&] { return channel->Send(data); });
    std::this_thread::sleep_for(20ms);
    hurried->SetTimeouts(50ms, {});
    const auto start = steady_clock::now();
    size_t size = 10 + data.size();
    while (hurried->Send(ConstBytes(data).first(500'000))) size += 10 + 500'000;
    EXPECT_LT(steady_clock::now() - start, 5s);
    EXPECT_EQ(Receive(*peer.Peer, size).size(), size);
    EXPECT_TRUE(sent.get());
    EXPECT_TRUE(peer.Tested->SendKeepAlive());
}

TEST(Session, ClosesAChannelThatThePeerHasNotAccepted) {
    RawPeer peer;
    auto channel = peer.Tested->OpenChannel({}, false);
    EXPECT_TRUE(channel->Send(Bytes("early")));
    const auto start = steady_clock::now();
    channel.reset();
    EXPECT_LT(steady_clock::now() - start, 5s);
}

TEST(DeadSessionAborter, KeepsSessionsAliveAndEndsDeadOnes) {
    const auto aborter = CreateDeadSessionAborter();
    auto [socket, peer] = MakeSockets();
    const auto session = CreateSession(socket, {}, {aborter, 20ms});
    EXPECT_EQ(Receive(*peer, 20),
              std::string("\7\0\4\0\0\0\0\0\0\0", 10) + std::string("\7\0\4\0\0\0\0\0\0\0", 10));
    auto [other, its_peer] = MakeSockets();
    CreateSession(other, {}, {aborter, 20ms}).reset();
    peer.reset();
    while (session->SendKeepAlive()) std::this_thread::sleep_for(1ms);
}

}  // namespace
}  // namespace Network
