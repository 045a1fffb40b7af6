#include "network/sockets/interface_list.h"

#include <ifaddrs.h>
#include <linux/netlink.h>
#include <linux/rtnetlink.h>
#include <net/if_arp.h>
#include <netpacket/packet.h>

#include <algorithm>
#include <bit>
#include <memory>
#include <span>
#include <string_view>

namespace Network {
namespace {

constexpr size_t kMaxHardwareAddress = 8;

// Ethernet and wireless, but not loopback, whose type is 772.
bool IsWatched(const sockaddr_ll& link) { return (link.sll_hatype & 0x1009) == ARPHRD_ETHER; }

uint8_t CountMaskBits(const sockaddr* mask) {
    if (!mask) return 0xFF;
    std::span<const uint8_t> bytes;
    if (mask->sa_family == AF_INET6)
        bytes = reinterpret_cast<const sockaddr_in6*>(mask)->sin6_addr.s6_addr;
    else
        bytes = {
            reinterpret_cast<const uint8_t*>(&reinterpret_cast<const sockaddr_in*>(mask)->sin_addr),
            sizeof(in_addr)};
    int bits = 0;
    for (const uint8_t byte : bytes) bits += std::popcount(byte);
    return static_cast<uint8_t>(bits);
}

}  // namespace

std::optional<std::vector<InterfaceRecord>> GetInterfaceList(int family) {
    ifaddrs* first = nullptr;
    if (getifaddrs(&first)) return std::nullopt;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(first, freeifaddrs);

    // The interfaces themselves come before their addresses.
    std::vector<InterfaceRecord> interfaces;
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        if (!entry->ifa_addr) continue;
        const int entry_family = entry->ifa_addr->sa_family;
        if (entry_family == AF_PACKET) {
            const auto& link = *reinterpret_cast<const sockaddr_ll*>(entry->ifa_addr);
            const size_t size = link.sll_halen <= kMaxHardwareAddress ? link.sll_halen : 0;
            if (IsWatched(link))
                interfaces.push_back({.Addresses = {},
                                      .HardwareAddress = {link.sll_addr, link.sll_addr + size},
                                      .Index = static_cast<uint32_t>(link.sll_ifindex),
                                      .Name = entry->ifa_name});
            continue;
        }
        const bool is_ip = entry_family == AF_INET || entry_family == AF_INET6;
        if (!is_ip || (family != AF_UNSPEC && family != entry_family)) continue;

        // An address may bear a label in place of its interface's name: "eth0:1".
        const std::string_view label = entry->ifa_name;
        const auto owner_of_it =
            std::ranges::find(interfaces, label.substr(0, label.find(':')), &InterfaceRecord::Name);
        if (owner_of_it == interfaces.end()) continue;
        const SocketAddress address(
            entry->ifa_addr, entry_family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6));
        auto& addresses = owner_of_it->Addresses;
        if (std::ranges::find(addresses, address, &InterfaceAddress::Address) == addresses.end())
            addresses.push_back({address, CountMaskBits(entry->ifa_netmask)});
    }
    return interfaces;
}

Common::Descriptor OpenAddressListChangeSocket() {
    Common::Descriptor socket(
        ::socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, NETLINK_ROUTE));
    sockaddr_nl address{};
    address.nl_family = AF_NETLINK;
    address.nl_groups = RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR;
    if (bind(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)))
        return Common::Descriptor();
    return socket;
}

}  // namespace Network
