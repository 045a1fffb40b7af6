#include "network/sockets/logon_messages.h"

#include <algorithm>
#include <array>
#include <limits>

namespace Network {
namespace {

struct FrameHeader {
    uint16_t Type, Size;
};

}  // namespace

bool Connection::SendMessage(ConstBytes first, ConstBytes second) {
    const size_t size = first.size() + second.size();
    if (size > std::numeric_limits<uint32_t>::max()) return false;
    return socket_->Send(AsBytes(static_cast<uint32_t>(size)), first, second);
}

size_t Connection::ReceiveMessage(MutableBytes first, MutableBytes second) {
    std::array<uint8_t, 4096> skipped;
    while (unread_ > 0)
        if (!ReceivePart(skipped)) return 0;

    uint32_t size;
    if (socket_->Receive(AsMutableBytes(size)) != sizeof(size)) return 0;
    unread_ = size;
    return ReceivePart(first, second);
}

size_t Connection::ReceivePart(MutableBytes first, MutableBytes second) {
    first = first.first(std::min<size_t>(first.size(), unread_));
    second = second.first(std::min<size_t>(second.size(), unread_ - first.size()));
    const size_t received = socket_->Receive(first, second, false);
    unread_ -= received;
    return received;
}

bool SendFrame(Connection& connection, uint16_t type, ConstBytes body) {
    if (body.size() > std::numeric_limits<uint16_t>::max()) return false;
    const FrameHeader header{type, static_cast<uint16_t>(body.size())};
    return connection.SendMessage(AsBytes(header), body);
}

std::optional<Frame> ReadFrame(Connection& connection) {
    FrameHeader header;
    if (connection.ReceiveMessage(AsMutableBytes(header)) != sizeof(header)) return std::nullopt;
    Frame frame{header.Type, std::vector<uint8_t>(header.Size)};
    if (connection.ReceivePart(frame.Body) != header.Size) return std::nullopt;
    return frame;
}

std::optional<std::vector<uint8_t>> AskPeer(Connection& connection, uint16_t type,
                                            ConstBytes body) {
    auto answer = SendFrame(connection, type, body) ? ReadFrame(connection) : std::nullopt;
    if (!answer || answer->Type != type) return std::nullopt;
    return std::move(answer->Body);
}

}  // namespace Network
