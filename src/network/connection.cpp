#include "network/connection.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <map>
#include <mutex>
#include <utility>
#include <vector>

#include "backup/messages.h"
#include "core/common/tracing.h"
#include "core/threads/thread_pool.h"
#include "network/connection_user.h"
#include "network/messages.h"

namespace Connectivity {
namespace {

using Network::AsBytes;
using Network::AsMutableBytes;
using Network::StreamSocket;

enum PacketType : uint8_t {
    RequestPacket = 1,
    RequestKind2Packet = 2,
    ReplyPacket = 3,
    RequestAbandonedPacket = 4,
    ClientInfoPacket = 5
};

// These two lie on the wire as they are here: see docs/agent_protocol.md.
#pragma pack(push, 1)
struct PacketHeader {
    uint32_t Version = 2;
    uint16_t Signature = 0x5F3B;
    uint8_t Type = 0;
    uint64_t Id = 0;
    uint32_t Size = 0;  // of the body, which follows
};
struct ClientInfo {
    enum : uint16_t { IsAdministrator = 1, HasVersion = 2 };

    uint32_t Size = sizeof(ClientInfo);
    uint16_t Flags = HasVersion;
    uint8_t Version[2] = {1, 2};
};
#pragma pack(pop)

constexpr size_t kLargestBody = 1 << 30;   // no honest peer sends more
constexpr size_t kMostAhead = 1 << 20;     // of what a peer has only announced
constexpr size_t kLargestKept = 16 << 20;  // of the receive buffer
constexpr std::chrono::seconds kGoodbyeTimeout(1);

bool CheckPacketHeader(const PacketHeader& header) {
    constexpr PacketHeader kExpected;
    const bool is_signed = header.Signature == kExpected.Signature;
    if (is_signed && header.Version == kExpected.Version) return true;
    Common::TraceCommonError(
        3, Common::Error(is_signed || header.Version == 1 ? Messages::WrongPacketVersion
                                                          : Messages::WrongPacketSignature));
    return false;
}

// The body lies in the buffer, which grows as it arrives: a length that lies costs next to nothing.
// False when no packet comes any more.
bool ReceivePacket(StreamSocket& socket, PacketHeader& header, std::vector<uint8_t>& buffer) {
    if (buffer.capacity() > kLargestKept) buffer = std::vector<uint8_t>();
    for (size_t received = 0; received < sizeof(header);) {
        const size_t part = socket.Receive(AsMutableBytes(header).subspan(received), {}, true);
        received += part;
        // Whoever speaks another version may send nothing more.
        const bool is_checkable = received >= offsetof(PacketHeader, Size);
        if (!part || (is_checkable && !CheckPacketHeader(header))) return false;
    }
    if (header.Size > kLargestBody) {
        Common::TraceTextMessage(3, 3, 0, "Invalid packet size.");
        return false;
    }
    for (size_t received = 0; received < header.Size;) {
        if (received == buffer.size())
            buffer.resize(std::min<size_t>(header.Size, received + kMostAhead));
        const size_t part = std::min<size_t>(header.Size, buffer.size()) - received;
        if (socket.Receive({buffer.data() + received, part}) < part) return false;
        received += part;
    }
    return true;
}

// What the user's handle shares with the thread that receives. That thread alone calls the
// handlers.
class SharedState {
public:
    SharedState(Connection& connection, std::shared_ptr<StreamSocket> socket,
                const ConnectionInfo& info)
        : connection_(connection), socket_(std::move(socket)), info_(info) {}

    void SetHandler(ConnectionStatusHandler* handler) {
        const std::lock_guard lock(handlers_mutex_);
        status_handler_ = handler;
    }
    void SetHandler(ConnectionRequestHandler* handler) {
        const std::lock_guard lock(handlers_mutex_);
        request_handler_ = handler;
    }

    bool IsConnected() const { return GetSocket() != nullptr; }
    ConnectionInfo GetInfo() const {
        const std::lock_guard lock(mutex_);
        return info_;
    }

    uint64_t MakeId() { return ++last_id_; }
    void AddRequest(uint64_t id, std::weak_ptr<ReplyHandler> handler) {
        const std::lock_guard lock(mutex_);
        requests_.emplace(id, std::move(handler));
    }
    std::shared_ptr<ReplyHandler> TakeRequest(uint64_t id);

    bool Send(PacketType type, uint64_t id, Packet body, Packet end = {});
    void AbandonRequests();
    void Close();

    void Receive();  // until the stream or the connection ends

private:
    std::shared_ptr<StreamSocket> GetSocket() const {
        const std::lock_guard lock(mutex_);
        return socket_;
    }
    void EndSocket();

    void Dispatch(const PacketHeader& header, Packet body);
    void UpdateInfo(Packet body);

    template <class Call>
    void TellStatus(const Call& call) {
        const std::lock_guard lock(handlers_mutex_);
        if (status_handler_ && !is_closed_) call(*status_handler_);
    }
    template <class Call>
    void TellRequest(const Call& call) {
        const std::lock_guard lock(handlers_mutex_);
        if (request_handler_) call(*request_handler_);
    }

    Connection& connection_;  // closes when it goes, and then no handler is called
    std::atomic<uint64_t> last_id_ = 0;
    std::atomic<bool> is_closed_ = false;  // by this side

    // Held while a handler is called, which may set another one or let go of the connection.
    std::recursive_mutex handlers_mutex_;
    ConnectionStatusHandler* status_handler_ = nullptr;
    ConnectionRequestHandler* request_handler_ = nullptr;

    std::mutex sending_mutex_;

    mutable std::mutex mutex_;  // guards what follows; nobody waits or calls out while he holds it
    std::shared_ptr<StreamSocket> socket_;  // null once it has ended
    ConnectionInfo info_;
    std::map<uint64_t, std::weak_ptr<ReplyHandler>> requests_;  // that wait for a reply
};

std::shared_ptr<ReplyHandler> SharedState::TakeRequest(uint64_t id) {
    const std::lock_guard lock(mutex_);
    const auto request = requests_.extract(id);
    return request ? request.mapped().lock() : nullptr;
}

bool SharedState::Send(PacketType type, uint64_t id, Packet body, Packet end) {
    const size_t size = body.size() + end.size();
    if (!std::in_range<uint32_t>(size)) return false;
    const auto socket = GetSocket();
    if (!socket) return false;
    PacketHeader header{.Type = type, .Id = id, .Size = static_cast<uint32_t>(size)};
    const std::lock_guard lock(sending_mutex_);
    if (socket->Send(AsBytes(header), body, end)) return true;
    EndSocket();  // the peer can't tell any more where a packet begins
    return false;
}

// A farewell, for which nobody waits long.
void SharedState::AbandonRequests() {
    const auto socket = GetSocket();
    const std::unique_lock sending(sending_mutex_, std::try_to_lock);
    if (!socket || !sending) return;
    std::unique_lock lock(mutex_);
    const auto requests = std::exchange(requests_, {});
    lock.unlock();
    socket->SetTimeouts(kGoodbyeTimeout, {});
    for (const auto& [id, handler] : requests) {
        PacketHeader header{.Type = RequestAbandonedPacket, .Id = id};
        if (!socket->Send(AsBytes(header))) return;
    }
}

void SharedState::Close() {
    is_closed_ = true;
    EndSocket();
}

void SharedState::EndSocket() {
    std::unique_lock lock(mutex_);
    const auto socket = std::exchange(socket_, nullptr);
    lock.unlock();
    if (!socket) return;
    socket->ShutdownSend();
    socket->Interrupt();
}

void SharedState::Receive() {
    const Common::Error error = Common::CatchError([&] {
        PacketHeader header;
        std::vector<uint8_t> buffer;
        for (const auto socket = GetSocket(); IsConnected();) {
            if (!ReceivePacket(*socket, header, buffer)) break;
            Dispatch(header, {buffer.data(), header.Size});
        }
    });
    EndSocket();
    Common::TraceExceptionOf([&] {
        if (error) TellStatus([&](auto& handler) { handler.OnError(connection_, error); });
    });
    Common::TraceExceptionOf(
        [&] { TellStatus([&](auto& handler) { handler.OnDisconnect(connection_); }); });
}

void SharedState::Dispatch(const PacketHeader& header, Packet body) {
    const uint64_t id = header.Id;
    switch (header.Type) {
        case RequestPacket:
            return TellRequest([&](auto& handler) { handler.OnRequest(connection_, id, body); });
        case RequestKind2Packet:
            return TellRequest(
                [&](auto& handler) { handler.OnRequestKind2(connection_, id, body); });
        case ReplyPacket:
            if (const auto handler = TakeRequest(id)) handler->OnReply(connection_, id, body);
            return;
        case RequestAbandonedPacket:
            return TellRequest([&](auto& handler) { handler.OnRequestAbandoned(connection_, id); });
        case ClientInfoPacket:
            UpdateInfo(body);
            return TellStatus(
                [&](auto& handler) { handler.OnConnectionInfo(connection_, GetInfo()); });
        default:
            Common::TraceTextMessage(3, 3, 0, "Invalid packet type.");
    }
}

void SharedState::UpdateInfo(Packet body) {
    ClientInfo info;
    if (body.size() == sizeof(info)) std::memcpy(&info, body.data(), sizeof(info));
    if (body.size() != sizeof(info) || info.Size != sizeof(info))
        return Common::TraceCommonError(1, Common::Error(Messages::WrongClientInfo));
    const bool has_version = info.Flags & ClientInfo::HasVersion;
    const std::lock_guard lock(mutex_);
    info_.IsAdministrator = info.Flags & ClientInfo::IsAdministrator;
    for (size_t i = 0; i < std::size(info.Version); ++i)
        info_.Version[i] = has_version ? info.Version[i] : 1;
}

class StreamSocketConnection final : public Connection {
public:
    StreamSocketConnection(std::shared_ptr<StreamSocket> socket, const ConnectionInfo& info,
                           Security::TokenSource user)
        : state_(std::make_shared<SharedState>(*this, std::move(socket), info)),
          user_(std::move(user)) {
        ClientInfo own;
        if (info.IsAdministrator) own.Flags |= ClientInfo::IsAdministrator;
        if (!state_->Send(ClientInfoPacket, state_->MakeId(), AsBytes(own)))
            Common::TraceCommonError(1, Common::Error(Messages::ClientInfoNotSent));
    }

    ~StreamSocketConnection() override {
        state_->AbandonRequests();
        state_->Close();
        Common::WaitUnlessCurrent(thread_);  // a handler may have let go of the connection
    }

    void SetConnectionStatusHandler(ConnectionStatusHandler* handler) override {
        state_->SetHandler(handler);
    }
    void SetConnectionRequestHandler(ConnectionRequestHandler* handler) override {
        state_->SetHandler(handler);
    }

    void Start() override;
    void Close() override { state_->Close(); }
    bool IsConnected() const override { return state_->IsConnected(); }

    bool SendRequest(Packet request, std::weak_ptr<ReplyHandler> handler, uint64_t cookie,
                     Packet end) override {
        const uint64_t id = state_->MakeId();
        if (!handler.expired()) state_->AddRequest(id, handler);
        if (!state_->Send(RequestPacket, id, request, end)) {
            state_->TakeRequest(id);
            return false;
        }
        if (const auto receiver = handler.lock()) receiver->OnRequestSent(*this, id, cookie);
        return true;
    }
    bool CancelRequest(uint64_t id) override { return state_->TakeRequest(id), true; }
    bool SendReply(uint64_t id, Packet reply, Packet end) override {
        return state_->Send(ReplyPacket, id, reply, end);
    }

    ConnectionInfo GetConnectionInfo() const override { return state_->GetInfo(); }
    std::shared_ptr<Core::UserInfo> GetUserInfo() const override {
        const ConnectionInfo info = GetConnectionInfo();
        return CreateUserInfo(Security::GetToken(user_), info.IsElevated, info.IsAdministrator);
    }
    int64_t GetCreationValue() const override { return -1; }

private:
    const std::shared_ptr<SharedState> state_;
    const Security::TokenSource user_;
    std::atomic_flag is_started_;
    std::shared_ptr<Common::ThreadAccessor> thread_;
};

void StreamSocketConnection::Start() {
    if (is_started_.test_and_set()) return;
    try {
        thread_ = Common::CreateThread([state = state_] { state->Receive(); });
    } catch (const Common::Error&) {
        Close();
        throw Common::Error(2, Messages::NotEnoughMemory.message);
    }
}

}  // namespace

std::shared_ptr<Connection> CreateClientStreamSocketConnection(std::shared_ptr<StreamSocket> socket,
                                                               const ConnectionInfo& info,
                                                               Security::TokenSource user) {
    return std::make_shared<StreamSocketConnection>(std::move(socket), info, std::move(user));
}

std::shared_ptr<Connection> CreateClientStreamSocketConnectionCheckAdminAtSource(
    std::shared_ptr<StreamSocket> socket) {
    ConnectionInfo info;
    info.IsAdministrator = Security::GetEffectiveToken().TestFlagBit3();
    return CreateClientStreamSocketConnection(std::move(socket), info);
}

}  // namespace Connectivity
