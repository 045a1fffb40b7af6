/*
 * Checks how socket addresses are read from text, classified, mapped, compared and printed. Most
 * tests get their address from Resolve, which hides the list that ResolveAddresses gives. The last
 * test also walks the real interfaces of the machine it runs on, so its input differs from host to
 * host.
 */
#include "network/sockets/socket_address.h"

#include <arpa/inet.h>
#include <gtest/gtest.h>

#include <ranges>

#include "network/sockets/interface_list.h"

namespace Network {
namespace {

// A text that gives no address becomes an empty SocketAddress, so the caller's expectation fails
// instead of front() reading an empty list.
SocketAddress Resolve(const std::string& text, uint16_t port = 0) {
    const AddressList addresses = ResolveAddresses(text, AF_UNSPEC, port);
    return addresses.empty() ? SocketAddress() : addresses.front();
}

TEST(SocketAddress, KnowsWhatIsLoopback) {
    for (const char* text : {"127.0.0.1", "::1", "::ffff:127.0.0.1"})
        EXPECT_TRUE(Resolve(text, 80).IsLoopback()) << text;
    for (const char* text : {"127.0.0.2", "::", "0.0.0.0", "::ffff:127.0.0.2"})
        EXPECT_FALSE(Resolve(text).IsLoopback()) << text;
    EXPECT_FALSE(SocketAddress().IsLoopback());
}

TEST(SocketAddress, MapsIPv4ToIPv6) {
    SocketAddress address = Resolve("10.1.2.3", 9876);
    ASSERT_TRUE(address.MapToIPv6());
    EXPECT_EQ(address.ToHostName(), "::ffff:10.1.2.3");
    EXPECT_EQ(address.GetPort(), 9876);
    // 28 is the size of sockaddr_in6, so the length must grow along with the family.
    EXPECT_EQ(address.GetLength(), 28u);
    EXPECT_FALSE(ResolveAddresses("/x", AF_UNIX).front().MapToIPv6());
    EXPECT_FALSE(SocketAddress().MapToIPv6());
}

TEST(SocketAddress, IsComparedByFamilyAddressAndPort) {
    // The scopes 1 and 2 differ, but scope takes no part in the comparison.
    EXPECT_EQ(Resolve("fe80::1%1"), Resolve("fe80::1%2"));
    EXPECT_NE(Resolve("10.0.0.1", 1), Resolve("10.0.0.1", 2));
    EXPECT_NE(Resolve("10.0.0.1"), Resolve("::ffff:10.0.0.1"));
    EXPECT_NE(Resolve("10.0.0.1"), SocketAddress());
    EXPECT_EQ(SocketAddress(), SocketAddress());
}

TEST(SocketAddress, LocalPathsKeepWhatFits) {
    const std::string name(200, 'x');
    // On Linux a local path has room for 108 bytes, and one goes to the closing zero, which leaves
    // 107 of the 200.
    EXPECT_EQ(ResolveAddresses(name, AF_UNIX).front().ToHostName(), name.substr(0, 107));
    const char abstract[] = "\1\0\0name";  // family 1, then a zero byte
    EXPECT_EQ(SocketAddress(reinterpret_cast<const sockaddr*>(abstract), 7).ToHostName(), "name");
}

TEST(SocketAddress, TellsWhatBelongsToThisMachine) {
    // One local address in the list is enough.
    EXPECT_TRUE(IsLocalAddress({Resolve("192.0.2.1"), Resolve("127.0.0.1", 80)}));
    EXPECT_FALSE(IsLocalAddress({Resolve("192.0.2.1")}));
    const auto interfaces = GetInterfaceList();
    ASSERT_TRUE(interfaces);
    for (const InterfaceRecord& record : *interfaces) {
        EXPECT_NE(record.Name, "lo");
        for (SocketAddress address :
             record.Addresses | std::views::transform(&InterfaceAddress::Address)) {
            address.SetPort(80);
            EXPECT_TRUE(IsLocalAddress({address})) << address.ToHostName();
        }
    }
}

}  // namespace
}  // namespace Network
