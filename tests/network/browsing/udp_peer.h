#pragma once

#include <gtest/gtest.h>

#include <array>

#include "core/file/posix_descriptor.h"
#include "network/sockets/socket_address.h"
#include "network/stream_socket.h"

namespace Network {

inline SocketAddress MakeAddress(const char* text, uint16_t port = 0) {
    return ResolveAddresses(text, AF_UNSPEC, port).at(0);
}

// A socket at one address of this machine; without a port if the machine lacks the address. All of
// 127.0.0.0/8 are there, and can have the same port.
class UdpPeer {
public:
    explicit UdpPeer(const char* address, uint16_t port = 0)
        : socket_(socket(MakeAddress(address).GetFamily(), SOCK_DGRAM | SOCK_CLOEXEC, 0)) {
        const SocketAddress own = MakeAddress(address, port);
        (void)bind(socket_.Get(), own.Get(), own.GetLength());
        const timeval timeout{10, 0};
        setsockopt(socket_.Get(), SOL_SOCKET, SO_RCVTIMEO, &timeout, sizeof(timeout));
    }

    SocketAddress GetAddress() const {
        return TakeAddress([this](sockaddr* address, socklen_t* length) {
            getsockname(socket_.Get(), address, length);
        });
    }

    // Gives the sender as well.
    std::pair<std::vector<uint8_t>, SocketAddress> Receive() const {
        std::vector<uint8_t> data(100);
        const SocketAddress sender = TakeAddress([&](sockaddr* address, socklen_t* length) {
            const ssize_t size =
                recvfrom(socket_.Get(), data.data(), data.size(), 0, address, length);
            data.resize(std::max<ssize_t>(size, 0));
        });
        return {data, sender};
    }

    void Send(ConstBytes data, const SocketAddress& to) const {
        EXPECT_EQ(sendto(socket_.Get(), data.data(), data.size(), 0, to.Get(), to.GetLength()),
                  static_cast<ssize_t>(data.size()));
    }

private:
    template <class Call>
    static SocketAddress TakeAddress(Call call) {
        sockaddr_storage storage{};
        socklen_t length = sizeof(storage);
        call(reinterpret_cast<sockaddr*>(&storage), &length);
        return {reinterpret_cast<const sockaddr*>(&storage), length};
    }

    const Common::Descriptor socket_;
};

}  // namespace Network
