#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/file/posix_descriptor.h"
#include "network/sockets/socket_address.h"

namespace Network {

struct InterfaceAddress {
    SocketAddress Address;  // without a port
    uint8_t PrefixLength;
};

// An Ethernet or wireless interface.
struct InterfaceRecord {
    std::vector<InterfaceAddress> Addresses;
    std::vector<uint8_t> HardwareAddress;  // at most 8 bytes
    uint32_t Index;
    std::string Name;
};

// With a family only addresses of that one; the interfaces are the same. Nothing when the system
// can't tell.
std::optional<std::vector<InterfaceRecord>> GetInterfaceList(int family = AF_UNSPEC);

// Becomes readable whenever an address comes or goes; whoever polls it reads the messages away. It
// never blocks. Without a descriptor changes can't be watched.
Common::Descriptor OpenAddressListChangeSocket();

}  // namespace Network
