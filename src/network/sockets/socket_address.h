#pragma once

#include <netinet/in.h>
#include <sys/socket.h>

#include <cstdint>
#include <string>
#include <vector>

namespace Network {

// An address of any family as the system keeps it; a length of 0 is none.
class SocketAddress {
public:
    SocketAddress() = default;
    SocketAddress(const sockaddr* address, socklen_t length);  // one that doesn't fit is none
    SocketAddress(const sockaddr_in& address);
    SocketAddress(const sockaddr_in6& address);

    static SocketAddress MakeIPv4Any(uint16_t port);
    static SocketAddress MakeIPv6Any(uint16_t port);

    explicit operator bool() const { return length_ != 0; }
    const sockaddr* Get() const { return reinterpret_cast<const sockaddr*>(&storage_); }
    socklen_t GetLength() const { return length_; }
    int GetFamily() const { return length_ ? storage_.ss_family : AF_UNSPEC; }

    bool IsIPv4() const { return GetIfIPv4(); }
    uint32_t GetIPv4() const;  // in network order; 0xFFFFFFFF when it is another family's
    uint16_t GetPort() const;  // 0 for a family without ports
    void SetPort(uint16_t port);
    SocketAddress WithoutPort() const;

    // 127.0.0.1, ::1 and ::ffff:127.0.0.1; no other address counts.
    bool IsLoopback() const;

    // An IPv4 address becomes ::ffff:a.b.c.d. False for what is neither IPv4 nor IPv6.
    bool MapToIPv6();

    // The numeric address, or with `names` the host's name where there is one; the path of a local
    // socket. Empty when it can't be told.
    std::string ToHostName(bool names = false) const;

    // By family, address and port; the scope of an IPv6 address doesn't count.
    friend bool operator==(const SocketAddress& left, const SocketAddress& right);

private:
    const sockaddr_in* GetIfIPv4() const;
    const sockaddr_in6* GetIfIPv6() const;

    sockaddr_storage storage_{};
    socklen_t length_ = 0;
};

using AddressList = std::vector<SocketAddress>;

// What the system knows of a host, in its order; for AF_UNIX the name is a path. Empty when it
// knows nothing. It may ask other machines. The flags are those of getaddrinfo.
AddressList ResolveAddresses(const std::string& host, int family = AF_UNSPEC, uint16_t port = 0,
                             int flags = 0);

// Whether one of them is a loopback address or belongs to an interface of this machine.
bool IsLocalAddress(const AddressList& addresses);

}  // namespace Network
