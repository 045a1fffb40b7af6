#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "core/file/posix_descriptor.h"
#include "network/browsing/connection_settings.h"
#include "network/sockets/async_multiplexer.h"
#include "network/stream_socket.h"

namespace Network {

// A local address and the interface that has it. Without an address the system chooses both.
struct LocalEnd {
    SocketAddress Address;
    uint32_t Interface = 0;
};

struct Datagram {
    ConstBytes Data;
    SocketAddress Source;
    LocalEnd Destination;  // where it arrived, as far as the system tells
};

// One UDP socket for all computers around. An IPv6 socket talks to IPv4 addresses as well, and
// shows them in their mapped form.
class UdpSocket {
public:
    using DatagramHandler = std::function<void(const Datagram&)>;

    // The handler is called on a thread of its own, one datagram after the other, until the
    // destructor has returned.
    UdpSocket(std::vector<MulticastGroup> groups, DatagramHandler handler)
        : groups_(std::move(groups)), handler_(std::move(handler)) {}

    // Binds to the port of all local addresses; 0 lets the system choose. Once it has succeeded, it
    // is not called again.
    bool Open(int family, uint16_t port);
    bool IsOpen() const { return static_cast<bool>(socket_); }

    // Receives what is sent to the groups, over each interface; those that get an address later are
    // included. An IPv4 socket hears no IPv6 group.
    void JoinGroups();

    // True when the whole datagram has gone out.
    bool SendTo(ConstBytes data, const SocketAddress& destination,
                const LocalEnd& source = {}) const;

    // Sends to every group from each local address of its family, or where there is none or none
    // works, by the way that the system chooses.
    void Multicast(ConstBytes data, uint16_t port) const;

private:
    void JoinOnInterfaces() const;
    void ReceiveDatagram() const;

    const std::vector<MulticastGroup> groups_;
    const DatagramHandler handler_;
    Common::Descriptor socket_, address_changes_;
    AsyncMultiplexer multiplexer_;  // the last member, since it uses the others until it ends
};

}  // namespace Network
