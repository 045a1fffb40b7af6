#include "network/browsing/browse_reply.h"

namespace Network {
namespace {

constexpr size_t kHeaderSizes[] = {20, 24};  // by form
constexpr size_t kServiceSize = 6;
constexpr uint16_t kNextGroup = 0xFFFF;

// The items whose offset and number stand at `field`.
std::optional<ConstBytes> FindItems(ConstBytes data, size_t header_size, size_t field,
                                    size_t item_size) {
    const size_t offset = ReadU16(data, field), size = ReadU16(data, field + 2) * item_size;
    if (offset < header_size || offset > data.size() || size > data.size() - offset)
        return std::nullopt;
    return data.subspan(offset, size);
}

std::map<uint16_t, ServiceVersions> ReadServices(ConstBytes items) {
    std::map<uint16_t, ServiceVersions> services;
    uint16_t group = 0;
    for (; !items.empty(); items = items.subspan(kServiceSize)) {
        const uint16_t id = ReadU16(items, 0);
        if (id == kNextGroup)
            ++group;
        else
            services[id] = {ReadU16(items, 2), ReadU16(items, 4), group};
    }
    return services;
}

}  // namespace

std::optional<BrowseReply> ParseBrowseReply(ConstBytes data) {
    if (data.size() < kHeaderSizes[0]) return std::nullopt;
    const uint16_t form = ReadU16(data, 2);
    if (form >= std::size(kHeaderSizes) || data.size() < kHeaderSizes[form]) return std::nullopt;
    const auto name = FindItems(data, kHeaderSizes[form], 12, sizeof(char16_t));
    const auto services = FindItems(data, kHeaderSizes[form], 16, kServiceSize);
    if (!name || !services) return std::nullopt;

    BrowseReply reply{.Port = ReadU16(data, 4),
                      .ServerFlags = ReadU16(data, 6),
                      .ServerId = ReadU16(data, 8) | uint32_t{ReadU16(data, 10)} << 16,
                      .Name = {},
                      .Services = ReadServices(*services),
                      .SystemTriple = {}};
    for (size_t i = 0; i < name->size(); i += sizeof(char16_t))
        reply.Name += static_cast<char16_t>(ReadU16(*name, i));
    if (form == 1) reply.SystemTriple = {data[20], data[21], data[22]};
    return reply;
}

}  // namespace Network
