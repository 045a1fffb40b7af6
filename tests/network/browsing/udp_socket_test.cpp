#include "network/browsing/udp_socket.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <linux/if_tun.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>

#include <condition_variable>
#include <cstring>
#include <latch>
#include <mutex>
#include <thread>

#include "core/threads/thread_pool.h"
#include "network/browsing/udp_peer.h"

namespace Network {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::UnorderedElementsAre;

ConstBytes AsBytes(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

// Notes what arrives: "data from address to address at interface".
struct Receiver {
    std::vector<std::string> Take(size_t count, std::chrono::milliseconds time = 10s) {
        std::unique_lock lock(mutex);
        changed.wait_for(lock, time, [&] { return texts.size() >= count; });
        return std::exchange(texts, {});
    }

    void Add(const Datagram& datagram) {
        const auto& [data, source, destination] = datagram;
        char interface[IF_NAMESIZE] = "none";
        if_indextoname(destination.Interface, interface);
        const std::lock_guard lock(mutex);
        texts.push_back(std::string(data.begin(), data.end()) + " from " + source.ToHostName() +
                        " to " + destination.Address.ToHostName() + " at " + interface);
        changed.notify_all();
    }

    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> texts;
    UdpSocket server{{{MakeAddress("239.255.0.1"), 3}},
                     [this](const Datagram& datagram) { Add(datagram); }};
};

TEST(UdpSocket, TalksToBothFamilies) {
    const struct {
        int family;
        const char *peer, *seen;
    } cases[] = {{AF_INET6, "::1", "::1"},
                 {AF_INET6, "127.0.0.1", "::ffff:127.0.0.1"},
                 {AF_INET, "127.0.0.1", "127.0.0.1"}};
    for (const auto& [family, address, seen] : cases) {
        const UdpPeer peer(address);
        if (!peer.GetAddress().GetPort()) continue;  // no IPv6 here
        Receiver receiver;
        ASSERT_TRUE(receiver.server.Open(family, 0));
        EXPECT_TRUE(receiver.server.SendTo(AsBytes("question"), peer.GetAddress()));
        const auto [question, server] = peer.Receive();
        EXPECT_EQ(question.size(), 8u);

        peer.Send(std::vector<uint8_t>(2049), server);  // too long: never seen in part
        peer.Send(AsBytes("answer"), server);
        EXPECT_THAT(receiver.Take(1),
                    ElementsAre("answer from "s + seen + " to " + seen + " at lo"));
    }
}

TEST(UdpSocket, FailsWhereThePortIsTaken) {
    const UdpPeer peer("0.0.0.0");
    Receiver receiver;
    EXPECT_FALSE(receiver.server.Open(AF_INET, peer.GetAddress().GetPort()));
    EXPECT_FALSE(receiver.server.IsOpen());
    EXPECT_FALSE(receiver.server.SendTo(AsBytes("x"), peer.GetAddress()));
}

// A network that only one thread sees, with one Ethernet interface.
class PrivateNetwork {
public:
    PrivateNetwork()
        : tap_(unshare(CLONE_NEWNET) ? -1 : open("/dev/net/tun", O_RDWR | O_CLOEXEC)),
          control_(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        ifreq request = MakeRequest("tap0");
        request.ifr_flags = IFF_TAP | IFF_NO_PI;
        exists = ioctl(tap_.Get(), TUNSETIFF, &request) == 0;
    }

    // The second address of an interface has a label: "tap0:1".
    void AddAddress(const char* label, const char* address) const {
        ifreq request = MakeRequest(label);
        std::memcpy(&request.ifr_addr, MakeAddress(address).Get(), sizeof(sockaddr_in));
        EXPECT_EQ(ioctl(control_.Get(), SIOCSIFADDR, &request), 0);
        request = MakeRequest(label);
        request.ifr_flags = IFF_UP | IFF_RUNNING;
        EXPECT_EQ(ioctl(control_.Get(), SIOCSIFFLAGS, &request), 0);
    }

    bool exists;

private:
    static ifreq MakeRequest(const std::string& name) {
        ifreq request{};
        name.copy(request.ifr_name, IFNAMSIZ - 1);
        return request;
    }

    const Common::Descriptor tap_, control_;
};

// Idle threads of the pool belong to the machine's network. While they are busy, new ones are
// started.
class BusyPool {
public:
    BusyPool() {
        for (auto& thread : threads_) thread = Common::CreateThread([this] { end_.wait(); });
    }
    ~BusyPool() {
        end_.count_down();
        for (auto& thread : threads_) thread->Wait();
    }

private:
    std::latch end_{1};
    std::array<std::shared_ptr<Common::ThreadAccessor>, 16> threads_;
};

// An IPv6 socket hears the groups of both families.
class UdpGroups : public testing::TestWithParam<int> {};
INSTANTIATE_TEST_SUITE_P(, UdpGroups, testing::Values(AF_INET, AF_INET6));

TEST_P(UdpGroups, AreReachedFromEveryAddress) {
    bool may_run = false;
    std::thread([&] {
        const BusyPool busy;
        const PrivateNetwork network;
        may_run = network.exists;
        if (!may_run) return;

        Receiver receiver, sender;
        ASSERT_TRUE(receiver.server.Open(GetParam(), 5000));
        ASSERT_TRUE(sender.server.Open(AF_INET, 0));
        receiver.server.JoinGroups();

        // The address comes later, and the receiver takes notice by itself.
        network.AddAddress("tap0", "10.1.0.1");
        std::vector<std::string> texts;
        for (int attempt = 0; texts.empty() && attempt < 100; ++attempt) {
            sender.server.Multicast(AsBytes("first"), 5000);
            texts = receiver.Take(1, 100ms);
        }
        EXPECT_THAT(texts, ElementsAre(MatchesRegex("first from .*10.1.0.1 to .* at tap0")));

        network.AddAddress("tap0:1", "10.2.0.1");
        sender.server.Multicast(AsBytes("second"), 5000);
        EXPECT_THAT(receiver.Take(2),
                    UnorderedElementsAre(HasSubstr("10.1.0.1 to"), HasSubstr("10.2.0.1 to")));
    }).join();
    if (!may_run) GTEST_SKIP() << "may not make networks here";
}

}  // namespace
}  // namespace Network
