/*
 * Builds, for tests, the bytes with which a computer answers when browsed, mostly as 16-bit
 * numbers with the low byte first.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace Network {

struct ServiceItem {
    uint16_t Id, MinVersion, MaxVersion;
};

// What a computer answers, in the form with a system triple: 24 bytes, the name, the services.
inline std::vector<uint8_t> MakeBrowseReply(const std::u16string& name, uint32_t server_id = 0,
                                            uint16_t port = 9876,
                                            const std::vector<ServiceItem>& services = {}) {
    std::vector<uint8_t> reply;
    const auto add = [&](std::initializer_list<size_t> numbers) {
        for (const size_t number : numbers) {
            reply.push_back(static_cast<uint8_t>(number));
            reply.push_back(static_cast<uint8_t>(number >> 8));
        }
    };
    add({0, 1, port, 0x24, server_id & 0xFFFF, server_id >> 16});
    // The name and the services are each given by offset and count. For "PC" that is 24 and 2,
    // then 24 + 2 * 2 = 28 for the services.
    add({24, name.size(), 24 + 2 * name.size(), services.size()});
    reply.insert(reply.end(), {3, 0, 61, 0});
    for (const char16_t unit : name) add({unit});
    for (const auto& [id, min, max] : services) add({id, min, max});
    return reply;
}

}  // namespace Network
