/*
 * Makes a connected pair of TCP sockets within one process, so that a benchmark can drive both
 * ends.
 */
#pragma once

#include <netinet/in.h>

#include "network/sockets/connected_socket.h"

namespace Bench {

using Sockets =
    std::pair<std::shared_ptr<Network::StreamSocket>, std::shared_ptr<Network::StreamSocket>>;

// Both ends of a TCP connection.
inline Sockets ConnectLoopback() {
    const Common::Descriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // Listening without a bind makes the system choose a free port, which getsockname then tells.
    // The backlog lets the connect finish before accept is called.
    listen(listener.Get(), 1);
    sockaddr_in bound{};
    socklen_t length = sizeof(bound);
    getsockname(listener.Get(), reinterpret_cast<sockaddr*>(&bound), &length);
    bound.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    auto client = Network::ConnectTcp({reinterpret_cast<sockaddr*>(&bound), length});
    return {client, Network::CreateInterruptibleSocket(
                        Common::Descriptor(accept(listener.Get(), nullptr, nullptr)))};
}

}  // namespace Bench
