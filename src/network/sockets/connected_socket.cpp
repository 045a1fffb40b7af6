#include "network/sockets/connected_socket.h"

#include <linux/sockios.h>
#include <netinet/tcp.h>
#include <sys/ioctl.h>
#include <sys/uio.h>
#include <sys/un.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>

#include "core/common/tracing.h"
#include "network/sockets/messages.h"
#include "network/sockets/pipe_objects.h"
#include "network/sockets/wake_up.h"

namespace Network {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// A log-on takes a few steps. It may last as long as so many waits, however the peer spreads them:
// otherwise one that sends a byte at a time would hold the caller for ever.
constexpr int kLogonWaits = 2;

template <class Value>
bool SetOption(int descriptor, int level, int option, const Value& value) {
    return !setsockopt(descriptor, level, option, &value, sizeof(value));
}

iovec MakePiece(ConstBytes data) { return {const_cast<uint8_t*>(data.data()), data.size()}; }

// Takes what went through off the front of the pieces.
template <size_t Count>
void Skip(std::array<iovec, Count>& pieces, size_t size) {
    for (iovec& piece : pieces) {
        const size_t part = std::min(size, piece.iov_len);
        piece.iov_base = static_cast<uint8_t*>(piece.iov_base) + part;
        piece.iov_len -= part;
        size -= part;
    }
}

// Whether the machine at the other end has said something in that time, or owes no answer: while
// nothing is on its way there, the system's keep-alive looks after it. A local one always lives.
bool IsMachineAlive(int socket, milliseconds time) {
    tcp_info info;
    socklen_t size = sizeof(info);
    if (getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size) != 0) return true;
    int unanswered = 0;  // bytes
    if (ioctl(socket, SIOCOUTQ, &unanswered) == 0 && unanswered == 0) return true;
    return milliseconds(std::min(info.tcpi_last_ack_recv, info.tcpi_last_data_recv)) < time;
}

// A socket of the system that never blocks there: each direction waits for the socket, for whoever
// interrupts it, and for its time to run out.
class PollingSocket final : public StreamSocket, public PolledSocket {
public:
    PollingSocket(Common::Descriptor descriptor, uint32_t type,
                  milliseconds patience = kMachinePatience)
        : descriptor_(std::move(descriptor)), type_(type), patience_(patience) {
        SetNoDelay(true);
        SetKeepAlive();
    }

    bool SetNoDelay(bool on) override {
        return type_ == PipeSocketType ||
               SetOption(GetDescriptor(), IPPROTO_TCP, TCP_NODELAY, int{on});
    }

    void SetTimeouts(milliseconds send, milliseconds receive) override {
        sending_.Timeout = send;
        receiving_.Timeout = receive;
        end_ = steady_clock::time_point::max();
    }

    void BeginLogon(milliseconds timeout) {
        SetTimeouts(timeout, timeout);
        if (timeout.count()) end_ = steady_clock::now() + kLogonWaits * timeout;
    }

    bool Send(ConstBytes first, ConstBytes second, ConstBytes third) override;
    size_t Receive(MutableBytes first, MutableBytes second, bool partial) override;

    bool Interrupt() override {
        if (sends_no_more_) has_ended_ = true;
        sending_.Interruption.Signal();
        receiving_.Interruption.Signal();
        return true;
    }

    void ShutdownSend() override {
        sends_no_more_ = true;
        shutdown(GetDescriptor(), SHUT_WR);
    }

    void Serialize(std::vector<uint8_t>& state, Common::Descriptor& descriptor) override {
        state = {static_cast<uint8_t>(type_)};
        descriptor = std::move(descriptor_);
    }

    bool WaitUntilReady(bool to_send) override {
        return !has_ended_ && WaitFor(to_send ? sending_ : receiving_);
    }
    int GetDescriptor() const override { return descriptor_.Get(); }
    uint32_t GetType() const override { return type_; }

private:
    struct Direction {
        const short Events;
        WakeUp Interruption{};
        std::atomic<milliseconds> Timeout{};  // 0: none
    };

    // A machine with which nothing is exchanged is asked after a minute, and dead after two.
    void SetKeepAlive() {
        const int socket = GetDescriptor();
        SetOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
        SetOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, 60);
        SetOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, 10);
        SetOption(socket, IPPROTO_TCP, TCP_KEEPCNT, 6);
    }

    bool WaitFor(Direction& direction);

    Common::Descriptor descriptor_;
    const uint32_t type_;
    const milliseconds patience_;
    std::atomic<bool> sends_no_more_ = false;
    std::atomic<bool> has_ended_ = false;
    std::atomic<steady_clock::time_point> end_ = steady_clock::time_point::max();
    Direction sending_{POLLOUT};
    Direction receiving_{POLLIN | POLLPRI};
};

// False when the call that waits has to end.
bool PollingSocket::WaitFor(Direction& direction) {
    const milliseconds timeout = direction.Timeout;
    steady_clock::time_point deadline = end_;
    if (timeout.count()) deadline = std::min(deadline, steady_clock::now() + timeout);
    // Without a limit, it looks now and then whether the machine at the other end still lives.
    const bool checks_machine = deadline == steady_clock::time_point::max();
    if (checks_machine) deadline = steady_clock::now() + patience_ / 5;
    std::array<pollfd, 2> entries{direction.Interruption.GetEntry(),
                                  pollfd{GetDescriptor(), direction.Events, 0}};
    int ready;
    do {
        const auto left = std::chrono::ceil<milliseconds>(deadline - steady_clock::now());
        ready = poll(entries.data(), entries.size(), std::max(left.count(), 0L));
    } while (ready < 0 && errno == EINTR);
    if (ready > 0) return !direction.Interruption.Take();
    if (ready == 0 && checks_machine && IsMachineAlive(GetDescriptor(), patience_)) return true;

    // A peer that lets the time run out counts as dead, in both directions.
    if (ready < 0) Common::TraceTextMessage(1, 3, 0x3042F, "poll() failed.");
    ShutdownSend();
    Interrupt();
    return false;
}

bool PollingSocket::Send(ConstBytes first, ConstBytes second, ConstBytes third) {
    std::array pieces{MakePiece(first), MakePiece(second), MakePiece(third)};
    msghdr message{};
    message.msg_iov = pieces.data();
    message.msg_iovlen = pieces.size();

    const size_t size = first.size() + second.size() + third.size();
    for (size_t sent = 0; sent < size;) {
        if (sends_no_more_) return false;
        const ssize_t count = sendmsg(GetDescriptor(), &message, MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count >= 0) {
            sent += count;
            Skip(pieces, count);
            continue;
        }
        if (errno == EINTR) continue;
        const bool is_full = errno == EAGAIN;
        if (is_full && WaitFor(sending_)) continue;

        if (!is_full) Common::TraceTextMessage(1, 3, 0, "send() failed.");
        if (!is_full || sent > 0) sends_no_more_ = true;  // the peer would take it for the rest
        return false;
    }
    return true;
}

size_t PollingSocket::Receive(MutableBytes first, MutableBytes second, bool partial) {
    std::array pieces{MakePiece(first), MakePiece(second)};
    msghdr message{};
    message.msg_iov = pieces.data();
    message.msg_iovlen = pieces.size();

    const size_t size = first.size() + second.size();
    size_t received = 0;
    while (received < size && !has_ended_ && steady_clock::now() < end_.load()) {
        const ssize_t count = recvmsg(GetDescriptor(), &message, MSG_DONTWAIT);
        if (count > 0) {
            received += count;
            if (partial) break;
            Skip(pieces, count);
            continue;
        }
        if (count == 0) break;
        if (errno == EINTR) continue;
        const bool is_empty = errno == EAGAIN;
        if (is_empty && WaitFor(receiving_)) continue;

        if (!is_empty) {
            Common::TraceTextMessage(1, 3, 0, "recv() failed.");
            sends_no_more_ = true;
        }
        break;
    }
    return received;
}

// A new socket that is connected. Its own time-out holds for that alone: later calls never block in
// the system.
Common::Descriptor Connect(const SocketAddress& address, milliseconds timeout) {
    const auto fail = [&](const Common::RaisedText& text, int error) {
        throw Common::AddPosixError(Common::Error(text).With("address", address.ToHostName()),
                                    error);
    };
    Common::Descriptor socket(::socket(address.GetFamily(), SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!socket) fail(Messages::SocketNotCreated, errno);
    const timeval limit{.tv_sec = timeout.count() / 1000, .tv_usec = timeout.count() % 1000 * 1000};
    SetOption(socket.Get(), SOL_SOCKET, SO_SNDTIMEO, limit);
    int result;
    do {
        result = connect(socket.Get(), address.Get(), address.GetLength());
    } while (result < 0 && errno == EINTR);
    // That is how the system tells that the time is over; the second one comes after a signal.
    const bool is_late = errno == EINPROGRESS || errno == EALREADY;
    if (result < 0) fail(Messages::ConnectionAttemptFailed, is_late ? ETIMEDOUT : errno);
    return socket;
}

}  // namespace

std::shared_ptr<StreamSocket> CreateInterruptibleSocket(Common::Descriptor descriptor,
                                                        uint32_t type, milliseconds patience) {
    return std::make_shared<PollingSocket>(std::move(descriptor), type, patience);
}

std::shared_ptr<StreamSocket> ConnectTcp(const SocketAddress& address, milliseconds timeout) {
    auto socket = std::make_shared<PollingSocket>(Connect(address, timeout), TcpSocketType);
    socket->BeginLogon(timeout);
    return socket;
}

std::shared_ptr<StreamSocket> ConnectToNamedPipe(const std::string& name, uint32_t value,
                                                 milliseconds timeout) {
    const std::string path = name.starts_with('/') ? name : "/var/run/" + name;
    if (path.size() >= sizeof(sockaddr_un::sun_path))
        throw Common::Error(Messages::SocketNotCreated);
    const SocketAddress address = ResolveAddresses(path, AF_UNIX).front();
    auto pipe = std::make_shared<PollingSocket>(Connect(address, timeout), PipeSocketType);
    pipe->BeginLogon(timeout);
    pipe->Send(AsBytes(value), {}, {});
    return pipe;
}

}  // namespace Network
