#include "network/sockets/socket_address.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sys/un.h>

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <memory>

#include "network/sockets/interface_list.h"

namespace Network {
namespace {

SocketAddress MakeLocal(const std::string& path) {
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    path.copy(address.sun_path, sizeof(address.sun_path) - 1);
    return {reinterpret_cast<const sockaddr*>(&address), sizeof(address)};
}

}  // namespace

SocketAddress::SocketAddress(const sockaddr* address, socklen_t length) {
    if (length < sizeof(address->sa_family) || length > sizeof(storage_)) return;
    std::memcpy(&storage_, address, length);
    length_ = length;
}

SocketAddress::SocketAddress(const sockaddr_in& address)
    : SocketAddress(reinterpret_cast<const sockaddr*>(&address), sizeof(address)) {}

SocketAddress::SocketAddress(const sockaddr_in6& address)
    : SocketAddress(reinterpret_cast<const sockaddr*>(&address), sizeof(address)) {}

SocketAddress SocketAddress::MakeIPv4Any(uint16_t port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    return address;
}

SocketAddress SocketAddress::MakeIPv6Any(uint16_t port) {
    sockaddr_in6 address{};
    address.sin6_family = AF_INET6;
    address.sin6_port = htons(port);
    return address;
}

const sockaddr_in* SocketAddress::GetIfIPv4() const {
    const bool is_it = storage_.ss_family == AF_INET && length_ >= sizeof(sockaddr_in);
    return is_it ? reinterpret_cast<const sockaddr_in*>(&storage_) : nullptr;
}

const sockaddr_in6* SocketAddress::GetIfIPv6() const {
    const bool is_it = storage_.ss_family == AF_INET6 && length_ >= sizeof(sockaddr_in6);
    return is_it ? reinterpret_cast<const sockaddr_in6*>(&storage_) : nullptr;
}

uint32_t SocketAddress::GetIPv4() const {
    const sockaddr_in* address = GetIfIPv4();
    return address ? address->sin_addr.s_addr : INADDR_NONE;
}

uint16_t SocketAddress::GetPort() const {
    if (const auto* address = GetIfIPv4()) return ntohs(address->sin_port);
    if (const auto* address = GetIfIPv6()) return ntohs(address->sin6_port);
    return 0;
}

void SocketAddress::SetPort(uint16_t port) {
    if (GetIfIPv4()) reinterpret_cast<sockaddr_in&>(storage_).sin_port = htons(port);
    if (GetIfIPv6()) reinterpret_cast<sockaddr_in6&>(storage_).sin6_port = htons(port);
}

SocketAddress SocketAddress::WithoutPort() const {
    SocketAddress address = *this;
    address.SetPort(0);
    return address;
}

bool SocketAddress::IsLoopback() const {
    if (const auto* address = GetIfIPv4())
        return address->sin_addr.s_addr == htonl(INADDR_LOOPBACK);
    constexpr in6_addr kMapped{{{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 127, 0, 0, 1}}};
    const auto* address = GetIfIPv6();
    return address && (IN6_IS_ADDR_LOOPBACK(&address->sin6_addr) ||
                       IN6_ARE_ADDR_EQUAL(&address->sin6_addr, &kMapped));
}

bool SocketAddress::MapToIPv6() {
    if (GetIfIPv6()) return true;
    const auto* address = GetIfIPv4();
    if (!address) return false;
    sockaddr_in6 mapped{};
    mapped.sin6_family = AF_INET6;
    mapped.sin6_port = address->sin_port;
    mapped.sin6_addr.s6_addr[10] = mapped.sin6_addr.s6_addr[11] = 0xFF;
    std::memcpy(&mapped.sin6_addr.s6_addr[12], &address->sin_addr, sizeof(address->sin_addr));
    *this = mapped;
    return true;
}

std::string SocketAddress::ToHostName(bool names) const {
    if (GetFamily() == AF_UNIX) {
        // The name of an abstract socket begins behind a zero byte.
        const char* path = reinterpret_cast<const sockaddr_un&>(storage_).sun_path;
        const size_t size = length_ - offsetof(sockaddr_un, sun_path), skip = size && !*path;
        return {path + skip, strnlen(path + skip, size - skip)};
    }
    char text[NI_MAXHOST];
    const int flags = names ? 0 : NI_NUMERICHOST;
    return getnameinfo(Get(), length_, text, sizeof(text), nullptr, 0, flags) ? "" : text;
}

bool operator==(const SocketAddress& left, const SocketAddress& right) {
    if (left.GetFamily() != right.GetFamily() || left.GetPort() != right.GetPort()) return false;
    const auto* a = left.GetIfIPv6();
    const auto* b = right.GetIfIPv6();
    if (a && b) return IN6_ARE_ADDR_EQUAL(&a->sin6_addr, &b->sin6_addr);
    if (left.IsIPv4() && right.IsIPv4()) return left.GetIPv4() == right.GetIPv4();
    return left.length_ == right.length_ &&
           !std::memcmp(&left.storage_, &right.storage_, left.length_);
}

AddressList ResolveAddresses(const std::string& host, int family, uint16_t port, int flags) {
    if (host.empty()) return {};
    if (family == AF_UNIX) return {MakeLocal(host)};

    addrinfo hints{};
    hints.ai_flags = flags;
    hints.ai_family = family;
    hints.ai_socktype = SOCK_STREAM;  // otherwise each address comes once for every type
    addrinfo* first = nullptr;
    if (getaddrinfo(host.c_str(), nullptr, &hints, &first)) return {};
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(first, freeaddrinfo);

    AddressList addresses;
    for (const addrinfo* info = first; info; info = info->ai_next) {
        addresses.emplace_back(info->ai_addr, info->ai_addrlen);
        addresses.back().SetPort(port);
    }
    return addresses;
}

bool IsLocalAddress(const AddressList& addresses) {
    if (std::ranges::any_of(addresses, &SocketAddress::IsLoopback)) return true;
    const auto interfaces = GetInterfaceList();
    if (!interfaces) return false;
    return std::ranges::any_of(addresses, [&](const SocketAddress& address) {
        const SocketAddress wanted = address.WithoutPort();
        return std::ranges::any_of(*interfaces, [&](const InterfaceRecord& record) {
            return std::ranges::find(record.Addresses, wanted, &InterfaceAddress::Address) !=
                   record.Addresses.end();
        });
    });
}

}  // namespace Network
