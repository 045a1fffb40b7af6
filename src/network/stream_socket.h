#pragma once

#include <chrono>
#include <cstdint>
#include <initializer_list>
#include <memory>
#include <span>
#include <vector>

#include "core/file/posix_descriptor.h"

namespace Network {

using ConstBytes = std::span<const uint8_t>;
using MutableBytes = std::span<uint8_t>;

// A number or a packed record as it lies in memory, and on the wire.
template <class Value>
ConstBytes AsBytes(const Value& value) {
    return {reinterpret_cast<const uint8_t*>(&value), sizeof(value)};
}
template <class Value>
MutableBytes AsMutableBytes(Value& value) {
    return {reinterpret_cast<uint8_t*>(&value), sizeof(value)};
}

// A little-endian number.
inline uint16_t ReadU16(ConstBytes bytes, size_t offset) {
    return static_cast<uint16_t>(bytes[offset] | bytes[offset + 1] << 8);
}

inline void Append(std::vector<uint8_t>& bytes, std::initializer_list<ConstBytes> parts) {
    for (const ConstBytes part : parts) bytes.insert(bytes.end(), part.begin(), part.end());
}

// A connected stream of bytes, whatever carries it: TCP, a local pipe, TLS, a channel of a session.
// One thread may send while another receives; the other calls may come from any thread, but for the
// destructor. Failures are results; nothing throws.
class StreamSocket {
public:
    virtual ~StreamSocket() = default;

    virtual bool SetNoDelay(bool on) = 0;

    // How long a wait may last that brings nothing; then the socket has ended for good. Zero, as at
    // the beginning, is no limit: it then waits while the machine at the other end lives.
    virtual void SetTimeouts(std::chrono::milliseconds send, std::chrono::milliseconds receive) {
        (void)send, (void)receive;
    }

    // Sends the pieces one after the other: all of it, or false.
    virtual bool Send(ConstBytes first, ConstBytes second = {}, ConstBytes third = {}) = 0;

    // Fills the first piece, then the second; with `partial` it returns once there are some bytes.
    // Fewer than were asked for: the stream has ended or failed, or somebody interrupted.
    virtual size_t Receive(MutableBytes first, MutableBytes second, bool partial) = 0;
    size_t Receive(MutableBytes data) { return Receive(data, {}, false); }

    // Ends a call that waits in another thread. After ShutdownSend it ends the socket for good,
    // with all that runs or waits there.
    virtual bool Interrupt() = 0;
    virtual void ShutdownSend() = 0;  // the peer reads the end of the stream

    // Hands the connection over: the state that whoever goes on needs, and the descriptor. A socket
    // without one leaves both empty.
    virtual void Serialize(std::vector<uint8_t>& state, Common::Descriptor& descriptor) = 0;

    virtual int GetDescriptor() const = 0;  // of what carries the bytes; -1 for none
    virtual uint32_t GetType() const = 0;   // SocketType of what carries the bytes
};

enum SocketType : uint32_t { TcpSocketType = 0, InterruptibleSocketType = 2, PipeSocketType = 4 };

}  // namespace Network
