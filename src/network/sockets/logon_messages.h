#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "network/stream_socket.h"

namespace Network {

// Messages over a stream, each behind its length (u32). One thread at a time. Requests and their
// replies have a Connectivity::Connection, which is something else: network/connection.h.
class Connection {
public:
    explicit Connection(std::shared_ptr<StreamSocket> socket) : socket_(std::move(socket)) {}

    bool SetNoDelay(bool on) { return socket_->SetNoDelay(on); }
    bool SendMessage(ConstBytes first, ConstBytes second = {});

    // The beginning of the next message; what is left of the one before is skipped. 0 at the end of
    // the stream, and for a message without bytes.
    size_t ReceiveMessage(MutableBytes first, MutableBytes second = {});
    size_t ReceivePart(MutableBytes first, MutableBytes second = {});  // more of the same message

    std::shared_ptr<StreamSocket> DetachSocket() { return std::move(socket_); }
    void ResetSocket(std::shared_ptr<StreamSocket> socket) { socket_ = std::move(socket); }

private:
    std::shared_ptr<StreamSocket> socket_;
    uint32_t unread_ = 0;  // bytes of the current message
};

// What two agents say to each other before they trust one another: a message of u16 type, u16
// length of the body, body.
struct Frame {
    uint16_t Type;
    std::vector<uint8_t> Body;
};

bool SendFrame(Connection& connection, uint16_t type, ConstBytes body);
std::optional<Frame> ReadFrame(Connection& connection);

// Sends a frame and gives the body of the peer's answer, which has the same type.
std::optional<std::vector<uint8_t>> AskPeer(Connection& connection, uint16_t type, ConstBytes body);

}  // namespace Network
