#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>

#include "network/browsing/computer_entry.h"
#include "network/stream_socket.h"

namespace Network {

// The question to a computer who it is: u16 0xE537, u16 2, u16 0.
inline constexpr std::array<uint8_t, 6> kBrowseQuery{0x37, 0xE5, 2, 0, 0, 0};

// Its answer, all numbers little-endian:
//
//     0   u16       ignored
//     2   u16       form: 0, or 1 with the bytes from 20 on
//     4   u16       TCP port of its agent
//     6   u16       server flags
//     8   u32       server id
//     12  u16, u16  where the name begins, its length in UTF-16 units
//     16  u16, u16  where the services begin, how many items they are
//     20  u8[3]     system triple
//     23  u8        unused
//
// A service is an item of u16 id, lowest and highest version. An item with the id 0xFFFF begins the
// next group of services.
struct BrowseReply {
    uint16_t Port;
    uint16_t ServerFlags;
    uint32_t ServerId;
    Common::String Name;
    std::map<uint16_t, ServiceVersions> Services;
    std::optional<std::array<uint8_t, 3>> SystemTriple;
};

// Nothing when name or services don't lie within the data.
std::optional<BrowseReply> ParseBrowseReply(ConstBytes data);

}  // namespace Network
