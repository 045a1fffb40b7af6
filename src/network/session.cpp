/*
 * Puts the public Session and StreamSocket interfaces on top of SessionState, which does the work.
 * The session, its receiving thread and the channel proxies share that state. A proxy holds the
 * session too, while the thread reaches it only weakly, so the session closes itself once its user
 * and the channels have let go. CreateSession has to call Start after construction, since
 * weak_from_this gives nothing before a shared pointer owns the object.
 */
#include "network/session.h"

#include "backup/messages.h"
#include "core/common/tracing.h"
#include "core/threads/thread_pool.h"
#include "network/session_protocol.h"

namespace Network {
namespace {

class SessionImpl final : public Session, public std::enable_shared_from_this<SessionImpl> {
public:
    SessionImpl(std::shared_ptr<StreamSocket> socket, SessionCheck check)
        : state_(std::make_shared<SessionState>(std::move(socket))), check_(std::move(check)) {}
    ~SessionImpl() override { Close(); }

    void Start(IncomingChannelHandler handler);

    std::shared_ptr<StreamSocket> OpenChannel(ConstBytes connect_data, bool wait) override;
    bool SendKeepAlive() override { return state_->SendKeepAlive(); }
    void Interrupt() override { state_->GetSocket().Interrupt(); }
    void Close() override;

private:
    const std::shared_ptr<SessionState> state_;
    const SessionCheck check_;
    std::shared_ptr<Common::ThreadAccessor> receiver_;
};

// The user's end of a channel.
class ChannelProxy final : public StreamSocket {
public:
    ChannelProxy(std::shared_ptr<Session> session, std::shared_ptr<SessionState> state,
                 std::shared_ptr<Channel> channel)
        : session_(std::move(session)), state_(std::move(state)), channel_(std::move(channel)) {}
    // The body runs before the members go, so the channel's close is queued before session_ drops
    // what may be the last reference and ends the session.
    ~ChannelProxy() override { state_->Close(*channel_); }

    // Start has already set this for the socket that the channels share.
    bool SetNoDelay(bool) override { return true; }
    void SetTimeouts(std::chrono::milliseconds send, std::chrono::milliseconds receive) override {
        state_->SetTimeouts(*channel_, send, receive);
    }
    bool Send(ConstBytes first, ConstBytes second, ConstBytes third) override {
        return state_->Send(*channel_, first, second, third);
    }
    size_t Receive(MutableBytes first, MutableBytes second, bool partial) override {
        return state_->Receive(*channel_, first, second, partial);
    }
    bool Interrupt() override { return state_->Interrupt(*channel_); }
    void ShutdownSend() override { state_->ShutdownSend(*channel_); }
    void Serialize(std::vector<uint8_t>&, Common::Descriptor&) override {}
    int GetDescriptor() const override { return state_->GetSocket().GetDescriptor(); }
    uint32_t GetType() const override { return state_->GetSocket().GetType(); }

private:
    const std::shared_ptr<Session> session_;
    const std::shared_ptr<SessionState> state_;
    const std::shared_ptr<Channel> channel_;
};

void SessionImpl::Start(IncomingChannelHandler handler) {
    const auto on_open = [handler = std::move(handler), state = state_, session = weak_from_this()](
                             std::shared_ptr<Channel> channel, ConstBytes data) {
        // lock() gives null when the session is already being destroyed; the proxy's calls need
        // just the state. Without a handler the proxy dies here, and its destructor closes the
        // channel.
        const auto proxy =
            std::make_shared<ChannelProxy>(session.lock(), state, std::move(channel));
        if (handler) handler(proxy, data);
    };

    state_->GetSocket().SetNoDelay(true);
    try {
        receiver_ =
            Common::CreateThread([state = state_, on_open] { state->ReceivePackets(on_open); });
    } catch (const Common::Error& reason) {
        Common::Error error(2, Messages::NotEnoughMemory.message);
        Common::TraceCommonError(3, error.AddReason(reason));
        throw error;
    }
    if (check_.Checker) check_.Checker->Register(weak_from_this(), check_.Interval);
}

std::shared_ptr<StreamSocket> SessionImpl::OpenChannel(ConstBytes connect_data, bool wait) {
    auto channel = state_->Open(connect_data, wait);
    if (!channel) return nullptr;
    return std::make_shared<ChannelProxy>(shared_from_this(), state_, std::move(channel));
}

void SessionImpl::Close() {
    // By address, because no shared pointer to the session can be had while its destructor runs.
    if (check_.Checker) check_.Checker->Unregister(this);
    // Has to come before the two waits: until the session is marked as ended, a sender or the
    // receiving thread could go on for as long as the peer does.
    state_->End(true);
    state_->WaitForSenders();
    Common::WaitUnlessCurrent(receiver_);  // the last reference may go in a handler
}

}  // namespace

std::shared_ptr<Session> CreateSession(std::shared_ptr<StreamSocket> socket,
                                       IncomingChannelHandler handler, SessionCheck check) {
    auto session = std::make_shared<SessionImpl>(std::move(socket), std::move(check));
    session->Start(std::move(handler));
    return session;
}

}  // namespace Network
