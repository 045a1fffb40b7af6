#include "network/browsing/udp_socket.h"

#include <netinet/in.h>

#include <array>
#include <cerrno>
#include <cstring>

#include "network/sockets/interface_list.h"

namespace Network {
namespace {

template <class Value>
bool SetOption(int socket, int level, int option, const Value& value) {
    return !setsockopt(socket, level, option, &value, sizeof(value));
}

int GetLevel(const SocketAddress& address) { return address.IsIPv4() ? IPPROTO_IP : IPPROTO_IPV6; }

// Interface 0 is the one that the system chooses. A group that was joined before counts as well.
bool Join(int socket, const SocketAddress& group, uint32_t interface) {
    group_req request{};
    request.gr_interface = interface;
    std::memcpy(&request.gr_group, group.Get(), group.GetLength());
    return SetOption(socket, GetLevel(group), MCAST_JOIN_GROUP, request) || errno == EADDRINUSE;
}

bool SetHopLimit(int socket, const MulticastGroup& group) {
    return SetOption(socket, GetLevel(group.Address),
                     group.Address.IsIPv4() ? IP_MULTICAST_TTL : IPV6_MULTICAST_HOPS,
                     static_cast<int>(group.HopLimit));
}

std::vector<InterfaceRecord> GetInterfaces(int family = AF_UNSPEC) {
    return GetInterfaceList(family).value_or(std::vector<InterfaceRecord>());
}

// The packet information of a datagram, which is sent and received in the same form.
class Control {
public:
    explicit Control(msghdr& message) : message_(message) {
        message.msg_control = buffer_.data();
        message.msg_controllen = buffer_.size();
    }

    void Set(const LocalEnd& end) {
        if (!end.Address) {
            message_.msg_controllen = 0;
        } else if (end.Address.IsIPv4()) {
            const in_addr address{end.Address.GetIPv4()};
            Set(IPPROTO_IP, IP_PKTINFO,
                in_pktinfo{static_cast<int>(end.Interface), address, address});
        } else {
            Set(IPPROTO_IPV6, IPV6_PKTINFO, in6_pktinfo{in6addr_any, end.Interface});
        }
    }

    LocalEnd Get() const {
        for (cmsghdr* header = CMSG_FIRSTHDR(&message_); header;
             header = CMSG_NXTHDR(&message_, header)) {
            if (header->cmsg_level == IPPROTO_IP && header->cmsg_type == IP_PKTINFO) {
                const auto info = GetValue<in_pktinfo>(header);
                sockaddr_in address{};
                address.sin_family = AF_INET;
                address.sin_addr = info.ipi_spec_dst;
                return {address, static_cast<uint32_t>(info.ipi_ifindex)};
            }
            if (header->cmsg_level == IPPROTO_IPV6 && header->cmsg_type == IPV6_PKTINFO) {
                const auto info = GetValue<in6_pktinfo>(header);
                sockaddr_in6 address{};
                address.sin6_family = AF_INET6;
                address.sin6_addr = info.ipi6_addr;
                return {address, info.ipi6_ifindex};
            }
        }
        return {};
    }

private:
    template <class Value>
    void Set(int level, int type, const Value& value) {
        cmsghdr* const header = CMSG_FIRSTHDR(&message_);
        *header = {CMSG_LEN(sizeof(value)), level, type};
        std::memcpy(CMSG_DATA(header), &value, sizeof(value));
        message_.msg_controllen = CMSG_SPACE(sizeof(value));
    }

    template <class Value>
    static Value GetValue(const cmsghdr* header) {
        Value value;
        std::memcpy(&value, CMSG_DATA(header), sizeof(value));
        return value;
    }

    msghdr& message_;
    alignas(cmsghdr) std::array<uint8_t, 1024> buffer_{};
};

}  // namespace

bool UdpSocket::Open(int family, uint16_t port) {
    Common::Descriptor socket(::socket(family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!socket) return false;
    const bool is_ipv6 = family == AF_INET6;
    if (is_ipv6) SetOption(socket.Get(), IPPROTO_IPV6, IPV6_V6ONLY, 0);
    const SocketAddress address =
        is_ipv6 ? SocketAddress::MakeIPv6Any(port) : SocketAddress::MakeIPv4Any(port);
    if (bind(socket.Get(), address.Get(), address.GetLength())) return false;
    SetOption(socket.Get(), GetLevel(address), is_ipv6 ? IPV6_RECVPKTINFO : IP_PKTINFO, 1);

    socket_ = std::move(socket);
    multiplexer_.AddSocket(socket_.Get(), [this] { ReceiveDatagram(); });
    return true;
}

void UdpSocket::JoinGroups() {
    address_changes_ = OpenAddressListChangeSocket();
    if (address_changes_) {
        multiplexer_.AddSocket(address_changes_.Get(), [this] {
            char message[4096];
            while (recv(address_changes_.Get(), message, sizeof(message), 0) > 0) {
            }
            JoinOnInterfaces();
        });
    }
    JoinOnInterfaces();
}

void UdpSocket::JoinOnInterfaces() const {
    for (const MulticastGroup& group : groups_) {
        bool has_joined = false;
        for (const InterfaceRecord& interface : GetInterfaces(group.Address.GetFamily()))
            if (!interface.Addresses.empty())
                has_joined |= Join(socket_.Get(), group.Address, interface.Index);
        if (!has_joined) Join(socket_.Get(), group.Address, 0);
    }
}

bool UdpSocket::SendTo(ConstBytes data, const SocketAddress& destination,
                       const LocalEnd& source) const {
    iovec piece{const_cast<uint8_t*>(data.data()), data.size()};
    msghdr message{};
    message.msg_name = const_cast<sockaddr*>(destination.Get());
    message.msg_namelen = destination.GetLength();
    message.msg_iov = &piece;
    message.msg_iovlen = 1;
    Control control(message);
    control.Set(source);
    return sendmsg(socket_.Get(), &message, 0) == static_cast<ssize_t>(data.size());
}

void UdpSocket::Multicast(ConstBytes data, uint16_t port) const {
    const std::vector<InterfaceRecord> interfaces = GetInterfaces();
    for (const MulticastGroup& group : groups_) {
        if (!SetHopLimit(socket_.Get(), group)) continue;
        SocketAddress destination = group.Address;
        destination.SetPort(port);
        bool is_sent = false;
        for (const InterfaceRecord& interface : interfaces)
            for (const auto& [address, prefix_length] : interface.Addresses)
                if (address.GetFamily() == destination.GetFamily())
                    is_sent |= SendTo(data, destination, {address, interface.Index});
        if (!is_sent) SendTo(data, destination);
    }
}

void UdpSocket::ReceiveDatagram() const {
    std::array<uint8_t, 2048> data;
    sockaddr_storage source;
    iovec piece{data.data(), data.size()};
    msghdr message{};
    message.msg_name = &source;
    message.msg_namelen = sizeof(source);
    message.msg_iov = &piece;
    message.msg_iovlen = 1;
    const Control control(message);
    const ssize_t size = recvmsg(socket_.Get(), &message, 0);
    if (size < 1 || message.msg_flags & MSG_TRUNC) return;
    handler_({{data.data(), static_cast<size_t>(size)},
              {reinterpret_cast<const sockaddr*>(&source), message.msg_namelen},
              control.Get()});
}

}  // namespace Network
