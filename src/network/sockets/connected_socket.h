#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

#include "core/file/posix_descriptor.h"
#include "network/sockets/socket_address.h"
#include "network/stream_socket.h"

namespace Network {

// Connects over TCP within the time; zero is no limit. Throws SocketNotCreated or
// ConnectionAttemptFailed. The time holds for each wait while something is sent or received, too,
// and twice as long for all of them together, until SetTimeouts changes it.
std::shared_ptr<StreamSocket> ConnectTcp(const SocketAddress& address,
                                         std::chrono::milliseconds timeout = {});

// How long a machine may be silent for which something waits. One that lives is asked at least
// every two minutes and answers, even if nobody reads there.
constexpr std::chrono::minutes kMachinePatience{5};

// Over a connected socket of the system, which becomes its own. A machine that is silent for longer
// than `patience` counts as dead.
std::shared_ptr<StreamSocket> CreateInterruptibleSocket(
    Common::Descriptor descriptor, uint32_t type = InterruptibleSocketType,
    std::chrono::milliseconds patience = kMachinePatience);

// Connects to a local socket, below /var/run unless the name begins with "/", and sends `value`,
// which tells the server what comes. For the time and the errors see ConnectTcp.
std::shared_ptr<StreamSocket> ConnectToNamedPipe(const std::string& name, uint32_t value,
                                                 std::chrono::milliseconds timeout = {});

}  // namespace Network
