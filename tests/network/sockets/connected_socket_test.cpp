#include "network/sockets/connected_socket.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <sched.h>
#include <sys/un.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <future>
#include <numeric>
#include <thread>

#include "network/sockets/logon_messages.h"
#include "network/sockets/pipe_objects.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace Network {
namespace {

using namespace std::chrono_literals;
using std::chrono::steady_clock;

struct Pair {
    Pair() {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        Socket = CreateInterruptibleSocket(Common::Descriptor(ends[0]));
        Peer = Common::Descriptor(ends[1]);
    }

    std::shared_ptr<StreamSocket> Socket;
    Common::Descriptor Peer;
};

// Listens on a free port of this machine; nobody accepts.
struct Listener {
    explicit Listener(int backlog = 5, const char* address = "127.0.0.1")
        : Socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
        Address = ResolveAddresses(address).front();
        EXPECT_EQ(bind(Socket.Get(), Address.Get(), Address.GetLength()), 0);
        EXPECT_EQ(listen(Socket.Get(), backlog), 0);
        sockaddr_storage bound;
        socklen_t length = sizeof(bound);
        getsockname(Socket.Get(), reinterpret_cast<sockaddr*>(&bound), &length);
        Address = SocketAddress(reinterpret_cast<sockaddr*>(&bound), length);
    }

    Common::Descriptor Socket;
    SocketAddress Address;
};

TEST(StreamSocket, SendsAndReceivesInPieces) {
    const Listener listener;
    const auto socket = ConnectTcp(listener.Address, 10s);
    ASSERT_TRUE(socket);
    int asks_idle_machines = 0;
    socklen_t length = sizeof(asks_idle_machines);
    getsockopt(socket->GetDescriptor(), SOL_SOCKET, SO_KEEPALIVE, &asks_idle_machines, &length);
    EXPECT_TRUE(asks_idle_machines);
    const auto peer = CreateInterruptibleSocket(
        Common::Descriptor(accept(listener.Socket.Get(), nullptr, nullptr)));

    std::vector<uint8_t> sent(20'000'000), received(sent.size());
    std::iota(sent.begin(), sent.end(), 0);
    const std::jthread sender([&, data = ConstBytes(sent)] {
        EXPECT_TRUE(
            peer->Send(data.first(7), data.subspan(7, 12'000'000), data.subspan(12'000'007)));
        peer->ShutdownSend();
    });
    const MutableBytes data = received;
    const size_t first = socket->Receive(data.first(5), {}, true);
    ASSERT_GT(first, 0u);
    EXPECT_EQ(socket->Receive(data.subspan(first, 9), data.subspan(first + 9), false),
              sent.size() - first);
    EXPECT_EQ(received, sent);
    EXPECT_EQ(socket->Receive(data), 0u);
}

TEST(StreamSocket, WaitsEndWhenSomebodyInterrupts) {
    Pair pair;
    std::vector<uint8_t> data(10'000'000);
    const auto receive = [&] { return pair.Socket->Receive(MutableBytes(data).first(8)); };
    auto received = std::async(receive);
    std::this_thread::sleep_for(20ms);
    pair.Socket->Interrupt();
    EXPECT_EQ(received.get(), 0u);

    // One interruption ends one wait, and doesn't hurt what has come.
    ASSERT_EQ(write(pair.Peer.Get(), "12345678", 8), 8);
    EXPECT_EQ(receive(), 8u);

    // A message that was cut is the last one.
    auto sent = std::async([&] { return pair.Socket->Send(data); });
    std::this_thread::sleep_for(20ms);
    pair.Socket->Interrupt();
    EXPECT_FALSE(sent.get());
    ASSERT_GT(read(pair.Peer.Get(), data.data(), data.size()), 0);
    EXPECT_FALSE(pair.Socket->Send(ConstBytes(data).first(1)));
}

TEST(StreamSocket, EndsForGoodAfterAShutdown) {
    Pair pair;
    uint8_t byte = 1;
    auto received = std::async([&] { return pair.Socket->Receive({&byte, 1}); });
    std::this_thread::sleep_for(20ms);
    pair.Socket->ShutdownSend();
    pair.Socket->Interrupt();
    EXPECT_EQ(received.get(), 0u);
    ASSERT_EQ(write(pair.Peer.Get(), "1", 1), 1);
    EXPECT_EQ(pair.Socket->Receive({&byte, 1}), 0u);
    EXPECT_FALSE(pair.Socket->Send({&byte, 1}));
    EXPECT_EQ(read(pair.Peer.Get(), &byte, 1), 0);
}

TEST(StreamSocket, APeerThatSaysLittleAtATimeIsDeadToo) {
    const Listener listener;
    const auto socket = ConnectTcp(listener.Address, 50ms);
    ASSERT_TRUE(socket);
    const Common::Descriptor peer(accept(listener.Socket.Get(), nullptr, nullptr));
    const std::jthread slow([&](std::stop_token stop) {
        for (; !stop.stop_requested(); std::this_thread::sleep_for(10ms))
            send(peer.Get(), "1", 1, MSG_NOSIGNAL);
    });
    std::vector<uint8_t> data(1000);
    EXPECT_LT(socket->Receive(data), 20u);
    EXPECT_EQ(socket->Receive(data), 0u);
}

TEST(StreamSocket, APeerThatSaysNothingIsDead) {
    Pair pair;
    uint8_t byte;
    pair.Socket->SetTimeouts(50ms, 50ms);
    const auto start = steady_clock::now();
    EXPECT_EQ(pair.Socket->Receive({&byte, 1}), 0u);
    EXPECT_GE(steady_clock::now() - start, 50ms);
    ASSERT_EQ(write(pair.Peer.Get(), "1", 1), 1);
    EXPECT_EQ(pair.Socket->Receive({&byte, 1}), 0u);
    EXPECT_FALSE(pair.Socket->Send({&byte, 1}));

    Pair full;
    full.Socket->SetTimeouts(50ms, 0ms);
    EXPECT_FALSE(full.Socket->Send(std::vector<uint8_t>(10'000'000)));
}

// A peer that reads nothing is alive while its machine answers.
TEST(StreamSocket, WaitsForWhoeverLives) {
    const Listener listener;
    Common::Descriptor client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    ASSERT_EQ(connect(client.Get(), listener.Address.Get(), listener.Address.GetLength()), 0);
    const Common::Descriptor peer(accept(listener.Socket.Get(), nullptr, nullptr));
    // Where there is no room, more than a second may pass between two answers.
    const auto socket = CreateInterruptibleSocket(std::move(client), TcpSocketType, 2s);

    const std::vector<uint8_t> data(20'000'000);
    std::vector<uint8_t> received(data.size());
    auto sent = std::async([&] { return socket->Send(data); });
    EXPECT_EQ(sent.wait_for(2300ms), std::future_status::timeout);
    EXPECT_EQ(recv(peer.Get(), received.data(), data.size(), MSG_WAITALL), ssize_t(data.size()));
    EXPECT_TRUE(sent.get());

    // From now on no packet arrives there.
    sock_filter drop_all = BPF_STMT(BPF_RET | BPF_K, 0);
    const sock_fprog program{1, &drop_all};
    if (setsockopt(peer.Get(), SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof(program)) != 0)
        GTEST_SKIP() << "may not drop packets here";
    EXPECT_FALSE(socket->Send(data));
}

// Two machines with a cable between them, for one thread that is at either of them at a time.
class TwoMachines {
public:
    TwoMachines() : far_(AddNetwork()), near_(AddNetwork()) {
        exist = Run("ip link add near type veth peer name far netns /proc/" +
                    std::to_string(getpid()) + "/fd/" + std::to_string(far_.Get())) &&
                Run("ip address add 10.3.0.1/24 dev near && ip link set near up") && GoTo(far_) &&
                Run("ip address add 10.3.0.2/24 dev far && ip link set far up");
    }

    bool GoToNear() const { return GoTo(near_); }
    bool CutCable() const { return GoTo(far_) && Run("ip link set far down"); }

    bool exist;

private:
    static Common::Descriptor AddNetwork() {
        if (unshare(CLONE_NEWNET)) return Common::Descriptor();
        return Common::Descriptor(open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC));
    }
    static bool GoTo(const Common::Descriptor& network) {
        return setns(network.Get(), CLONE_NEWNET) == 0;
    }
    static bool Run(const std::string& command) {
        return std::system(("(" + command + ") 2>/dev/null").c_str()) == 0;
    }

    const Common::Descriptor far_, near_;
};

// Who waits for an answer has nothing more to send.
TEST(StreamSocket, NoticesAMachineThatDiesWhileItWaits) {
    bool may_run = false;
    std::thread([&] {
        const TwoMachines machines;
        may_run = machines.exist;
        if (!may_run) return;
        const Listener listener(5, "10.3.0.2");
        ASSERT_TRUE(machines.GoToNear());
        Common::Descriptor client(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        ASSERT_EQ(connect(client.Get(), listener.Address.Get(), listener.Address.GetLength()), 0);
        const Common::Descriptor peer(accept(listener.Socket.Get(), nullptr, nullptr));
        const auto socket = CreateInterruptibleSocket(std::move(client), TcpSocketType, 1s);

        uint8_t byte = 1;
        const auto receive = [&] { return socket->Receive({&byte, 1}); };
        auto received = std::async(std::launch::async, receive);
        EXPECT_EQ(received.wait_for(1300ms), std::future_status::timeout);  // lives, and is silent
        ASSERT_EQ(send(peer.Get(), "2", 1, MSG_NOSIGNAL), 1);
        EXPECT_EQ(received.get(), 1u);

        ASSERT_TRUE(machines.CutCable());
        const auto start = steady_clock::now();
        EXPECT_TRUE(socket->Send({&byte, 1}));
        received = std::async(std::launch::async, receive);
        EXPECT_EQ(received.wait_for(10s), std::future_status::ready);
        socket->Interrupt();
        EXPECT_EQ(received.get(), 0u);
        EXPECT_GE(steady_clock::now() - start, 500ms);
    }).join();
    if (!may_run) GTEST_SKIP() << "may not make networks here";
}

TEST(StreamSocket, ConnectsInTimeOrNotAtAll) {
    SocketAddress closed;
    {
        const Listener listener;
        closed = listener.Address;
    }
    const auto why_not = [](const Common::Error& error) {
        return error.GetReason().GetNumberParameter("code");
    };
    EXPECT_EQ(why_not(ThrownError([&] { ConnectTcp(closed); })), uint64_t{ECONNREFUSED});
    EXPECT_EQ(why_not(ThrownError([&] { ConnectTcp(closed, 1s); })), uint64_t{ECONNREFUSED});
    EXPECT_EQ(ThrownError([&] { ConnectTcp({}); }).GetCode(), 0x3043Cu);

    // With its queue full, a listener doesn't answer any more.
    const Listener busy(0);
    std::vector<std::shared_ptr<StreamSocket>> waiting;
    const auto start = steady_clock::now();
    const Common::Error silent = ThrownError([&] {
        for (;;) waiting.push_back(ConnectTcp(busy.Address, 100ms));
    });
    EXPECT_EQ(why_not(silent), uint64_t{ETIMEDOUT});
    EXPECT_LT(waiting.size(), 5u);
    EXPECT_GE(steady_clock::now() - start, 100ms);
    EXPECT_LT(steady_clock::now() - start, 5s);
}

TEST(StreamSocket, ConnectsToNamedPipes) {
    const TemporaryFolder folder;
    const std::string path = folder.Path() / "agent";
    EXPECT_EQ(ThrownError([&] { ConnectToNamedPipe(path, 2); }).GetCode(), 0x3043Du);
    const std::string long_path = "/" + std::string(107, 'x');
    EXPECT_EQ(ThrownError([&] { ConnectToNamedPipe(long_path, 2); }).GetCode(), 0x3043Cu);

    const Common::Descriptor listener(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const SocketAddress address = ResolveAddresses(path, AF_UNIX).front();
    ASSERT_EQ(bind(listener.Get(), address.Get(), address.GetLength()), 0);
    ASSERT_EQ(listen(listener.Get(), 1), 0);
    const auto pipe = ConnectToNamedPipe(path, 2);
    EXPECT_EQ(pipe->GetType(), PipeSocketType);
    const Common::Descriptor peer(accept(listener.Get(), nullptr, nullptr));
    uint32_t value;
    ASSERT_EQ(read(peer.Get(), &value, sizeof(value)), 4);
    EXPECT_EQ(value, 2u);
}

TEST(StreamSocket, PassesObjectsOverPipes) {
    const auto count_descriptors = [] {
        return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {});
    };
    const ucred self{getpid(), getuid(), getgid()};
    const int descriptors[] = {0, 1, 2, 0, 1};
    const ConstBytes numbers = AsBytes(descriptors);
    const struct {
        ObjectType sent, wanted;
        ConstBytes object;
        size_t size;  // that is wanted
        bool is_passed;
    } cases[] = {
        {CredentialsObject, CredentialsObject, AsBytes(self), sizeof(self), true},
        {DescriptorsObject, DescriptorsObject, numbers.first(4), 4, true},
        {OtherDescriptorsObject, DescriptorsObject, numbers, 20, true},
        {DescriptorsObject, DescriptorsObject, numbers, 4, false},
        {DescriptorsObject, DescriptorsObject, numbers, 16, false},
        {DescriptorsObject, DescriptorsObject, numbers.first(4), 8, false},
        {DescriptorsObject, CredentialsObject, numbers.first(12), 12, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        int ends[2];
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        const auto near = CreateInterruptibleSocket(Common::Descriptor(ends[0]), PipeSocketType);
        const auto far = CreateInterruptibleSocket(Common::Descriptor(ends[1]), PipeSocketType);
        auto sent = std::async(std::launch::async, SendObject, std::ref(*near), c.sent, c.object);
        const auto open = count_descriptors();
        std::vector<uint8_t> object(c.size);
        EXPECT_EQ(ReceiveObject(*far, c.wanted, object), c.is_passed);
        EXPECT_EQ(sent.get(), c.is_passed);
        if (c.wanted == CredentialsObject && c.is_passed) {
            EXPECT_TRUE(std::ranges::equal(object, c.object));
        } else if (c.is_passed) {
            std::vector<int> passed(c.size / sizeof(int));
            std::memcpy(passed.data(), object.data(), object.size());
            for (const int descriptor : passed) EXPECT_EQ(close(descriptor), 0);
        }
        EXPECT_LE(count_descriptors(), open);  // earlier tests may still be closing theirs
    }

    Pair pair;  // of a type that carries bytes only
    EXPECT_FALSE(SendObject(*pair.Socket, DescriptorsObject, numbers));
}

TEST(FramedConnection, ReadsMessageByMessage) {
    Pair pair;
    const auto peer = CreateInterruptibleSocket(std::move(pair.Peer));
    Connection sender(pair.Socket), receiver(peer);
    std::vector<uint8_t> message(100), part(10);
    std::iota(message.begin(), message.end(), 0);
    ASSERT_TRUE(sender.SendMessage(message));
    ASSERT_TRUE(SendFrame(sender, 7, message));
    ASSERT_TRUE(SendFrame(sender, 8, {}));
    ASSERT_TRUE(sender.SendMessage({}));

    EXPECT_EQ(receiver.ReceiveMessage(part), 10u);
    EXPECT_EQ(receiver.ReceivePart(part), 10u);
    EXPECT_EQ(part[0], 10);
    const auto frame = ReadFrame(receiver), empty = ReadFrame(receiver);
    ASSERT_TRUE(frame && empty);
    EXPECT_EQ(frame->Type, 7);
    EXPECT_EQ(frame->Body, message);
    EXPECT_EQ(empty->Type, 8);
    EXPECT_EQ(receiver.ReceiveMessage(part), 0u);
    EXPECT_FALSE(SendFrame(sender, 1, std::vector<uint8_t>(65'536)));

    // A frame that announces more than its message holds, and a message that is cut.
    const uint8_t bytes[] = {5, 0, 0, 0, 3, 0, 2, 0, 9, 200, 0, 0, 0, 1};
    pair.Socket->Send(bytes);
    pair.Socket->ShutdownSend();
    EXPECT_FALSE(ReadFrame(receiver));
    EXPECT_EQ(receiver.ReceiveMessage(part), 1u);
    EXPECT_EQ(receiver.ReceiveMessage(part), 0u);
}

}  // namespace
}  // namespace Network
