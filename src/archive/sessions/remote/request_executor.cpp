#include "archive/sessions/remote/request_executor.h"

#include <condition_variable>

#include "archive/sessions/remote/messages.h"
#include "archive/sessions/remote/method_dispatcher.h"
#include "backup/speed_config.h"
#include "backup/time_utils.h"
#include "core/common/exception.h"
#include "core/file/messages.h"
#include "service/message_converter.h"
#include "tasks/function_task.h"
#include "tasks/speed_limiter.h"

namespace VizOdiziv {
namespace {

using Clock = std::chrono::steady_clock;
using Common::Error;
using Connectivity::Connection;
using Connectivity::Packet;

constexpr MethodIdentity kOpenClientSession{ServerServices, 1}, kAnswerEvent{ServerServices, 2},
    kHandleEvent{ClientServices, 1};
constexpr uint32_t kWrongLogon = 0x40014, kRefusedForGood = 0x15E00D7;
constexpr uint32_t kRetryOrCancel = 0x20211, kRetry = 0x200;  // actions of the question
constexpr std::chrono::seconds kLongestPause(365 * 86400);
constexpr uint64_t kOpeningHandle = 0;

// What the calls of an executor wait for: all of them on one condition. Nobody calls out, or lets
// go of a link, under its mutex.
struct Waits final : CancelCallback {
    void OnCancel() override { Cancel(false); }
    void Cancel(bool close) {
        {
            const std::lock_guard lock(Mutex);
            if (!CancelledAt) CancelledAt = Clock::now();
            IsClosed |= close;
        }
        Changed.notify_all();
    }

    std::mutex Mutex;
    std::condition_variable Changed;
    std::optional<Clock::time_point> CancelledAt;
    bool IsClosed = false;  // the executor ends
};

// Sends packet after packet, not faster than the limit.
class LimitedSender {
public:
    explicit LimitedSender(int64_t limit) { limiter_->SetSpeedLimit(limit); }

    bool Send(Connection& connection, uint64_t handle, const RecordBytes& call,
              const std::shared_ptr<Connectivity::ReplyHandler>& handler) {
        const std::lock_guard turn(turn_);
        limiter_->Throttle();
        limiter_->BeginTransfer();
        const bool is_sent = SendCall(connection, handle, call, handler);
        if (is_sent) limiter_->EndTransfer(call.size());
        return is_sent;
    }

    // False when others are still sending by then.
    bool WaitForTurn(std::chrono::milliseconds timeout) {
        // Of the locks with a time limit the thread sanitizer knows only those by this clock.
        return std::unique_lock(turn_, std::chrono::system_clock::now() + timeout).owns_lock();
    }

private:
    std::timed_mutex turn_;
    const std::shared_ptr<RemotingUtils::SpeedLimitator> limiter_ =
        RemotingUtils::CreateSpeedLimitator();
};

// One connection. It breaks once, for good.
class Link final : Connectivity::ConnectionStatusHandler, Connectivity::ConnectionRequestHandler {
public:
    Link(std::shared_ptr<Connection> connection, std::shared_ptr<Waits> waits,
         LimitedSender& sender, MethodDispatcher& dispatcher)
        : waits_(std::move(waits)),
          sender_(sender),
          dispatcher_(dispatcher),
          connection_(std::move(connection)) {
        connection_->SetConnectionStatusHandler(this);
        connection_->SetConnectionRequestHandler(this);
    }
    ~Link() override {
        connection_->Close();
        connection_->SetConnectionStatusHandler(nullptr);
        connection_->SetConnectionRequestHandler(nullptr);
    }

    void Start() { connection_->Start(); }

    // Waits for the reply; after a cancel, or if it is limited from the start, no longer than the
    // timeout. Nothing once the link is broken.
    std::optional<RecordBytes> Call(uint64_t handle, const RecordBytes& body,
                                    std::chrono::milliseconds timeout, bool is_limited) {
        const auto start = Clock::now();
        const auto call = std::make_shared<PendingCall>(waits_);
        if (!sender_.Send(*connection_, handle, body, call)) {
            Break(Error(Messages::RequestNotSent));
            return {};
        }
        std::unique_lock lock(waits_->Mutex);
        while (!call->Reply && !is_broken_ && !waits_->IsClosed) {
            if (!is_limited && !waits_->CancelledAt) {
                waits_->Changed.wait(lock);
                continue;
            }
            const auto end = std::max(start, waits_->CancelledAt.value_or(start)) + timeout;
            if (Clock::now() >= end) {
                lock.unlock();
                Break(Error(Messages::ConnectionClosed));
                return {};
            }
            waits_->Changed.wait_until(lock, end);
        }
        return std::move(call->Reply);
    }

    void Send(uint64_t handle, const RecordBytes& call) { SendCall(*connection_, handle, call); }

    void Break(const Error& reason) {
        {
            const std::lock_guard lock(waits_->Mutex);
            if (!is_broken_) reason_ = reason;
            is_broken_ = true;
        }
        waits_->Changed.notify_all();
        connection_->Close();
    }
    bool IsBroken() const {
        const std::lock_guard lock(waits_->Mutex);
        return is_broken_;
    }
    Error GetReason() const {
        const std::lock_guard lock(waits_->Mutex);
        return reason_;
    }

private:
    struct PendingCall final : Connectivity::ReplyHandler {
        explicit PendingCall(std::shared_ptr<Waits> waits) : waits_(std::move(waits)) {}

        void OnReply(Connection&, uint64_t, Packet reply) override {
            RecordBytes bytes(reply.begin(), reply.end());
            {
                const std::lock_guard lock(waits_->Mutex);
                Reply = std::move(bytes);
            }
            waits_->Changed.notify_all();
        }
        void OnRequestSent(Connection&, uint64_t, uint64_t) override {}

        std::optional<RecordBytes> Reply;

    private:
        const std::shared_ptr<Waits> waits_;
    };

    void OnDisconnect(Connection&) override { Break(Error(Messages::ConnectionClosed)); }
    void OnError(Connection&, const Error& error) override { Break(error); }
    void OnConnectionInfo(Connection&, const Connectivity::ConnectionInfo&) override {}

    void OnRequest(Connection&, uint64_t id, Packet request) override {
        dispatcher_.Process(connection_, id, request);
    }
    void OnRequestKind2(Connection&, uint64_t, Packet) override {}
    void OnRequestAbandoned(Connection&, uint64_t) override {}

    const std::shared_ptr<Waits> waits_;
    LimitedSender& sender_;
    MethodDispatcher& dispatcher_;
    bool is_broken_ = false;
    Error reason_;
    const std::shared_ptr<Connection> connection_;
};

class ReconnectingRequestExecutor final : public RemoteRequestExecutor {
public:
    ReconnectingRequestExecutor(AgentConnector connect, const ExecutorSettings& settings,
                                std::shared_ptr<ExecutionContextProvider> contexts)
        : connect_(std::move(connect)),
          settings_(settings),
          contexts_(std::move(contexts)),
          sender_(Backup::Utils::GetSpeedLimit(settings.Speed)) {
        cancel_workflow_.Start();
    }

    void Connect(Canceller& canceller) {
        cancellation_ = canceller.RegisterCancelCallback(waits_);
        Attempts attempts{GetReattemptsCount(), false};
        Error reason;
        {
            const std::lock_guard lock(connecting_);
            ThrowIfCancelled(attempts);
            if (TryConnect(reason)) return;
            if (reason.FindByCode(kWrongLogon)) attempts.Left = 0;
        }
        ConnectAgain(attempts, reason);
    }

    ~ReconnectingRequestExecutor() override {
        waits_->Cancel(true);
        if (const auto link = GetLink()) link->Break(Error(Messages::ConnectionClosed));
        dispatcher_.Stop();
        cancel_workflow_.Terminate(Error(Messages::ConnectionClosed));
        cancel_workflow_.Stop();
    }

    RecordBytes Execute(const RecordBytes& call) override {
        const uint64_t handle = ++last_handle_;
        for (Attempts attempts = StartAttempts();;) {
            Error reason;
            if (const auto link = GetLink()) {
                if (auto reply = link->Call(handle, call, settings_.ConnectionTimeout, false))
                    return std::move(*reply);
                reason = link->GetReason();
                Common::TraceErrorAtLevel4(reason);
            }
            ConnectAgain(attempts, reason);
        }
    }

    void Cancel(RecordBytes call) override {
        waits_->OnCancel();
        if (call.empty()) return;
        const auto send = [this, handle = ++last_handle_, call = std::move(call)] {
            const auto link = GetLink();
            if (!link) return;
            // An agent that takes nothing any more holds whoever sends: a call that can't look at
            // its time.
            if (sender_.WaitForTurn(settings_.ConnectionTimeout))
                link->Send(handle, call);
            else
                link->Break(Error(Messages::ConnectionClosed));
        };
        if (!cancel_workflow_.PushTask(std::make_shared<Concurrency::FunctionTask>(send), 0))
            throw Error(Messages::RequestNotSent).AddReason(cancel_workflow_.GetError());
    }

private:
    // What one call has left, whoever connects.
    struct Attempts {
        uint32_t Left;
        bool IsAfterCancel;
    };

    Attempts StartAttempts() const {
        const std::lock_guard lock(waits_->Mutex);
        if (waits_->CancelledAt) return {1, true};
        return {GetReattemptsCount(), false};
    }
    uint32_t GetReattemptsCount() const {
        const auto& handling = settings_.ErrorHandling;
        return handling.ReattemptOnError ? handling.ReattemptsCount : 0;
    }

    std::shared_ptr<Link> GetLink() const {
        const std::lock_guard lock(waits_->Mutex);
        return link_;
    }

    // Comes back when there is another link, which may be that of another call. Throws when the
    // call is to give up.
    void ConnectAgain(Attempts& attempts, Error reason) {
        const std::lock_guard lock(connecting_);
        for (;;) {
            ThrowIfCancelled(attempts);
            const auto link = GetLink();
            const bool is_connected = link && !link->IsBroken();
            if (has_given_up_ && !is_connected) throw MakeUnavailableError(reason);
            if (attempts.Left == 0) AskToGoOn(attempts, reason);
            --attempts.Left;
            if (is_connected) return;
            if (!attempts.IsAfterCancel && GetReattemptsCount() != 0) Pause();
            ThrowIfCancelled(attempts);
            if (TryConnect(reason)) return ThrowIfCancelled(attempts);
            // Where nobody has logged on yet the password is wrong, and tries lock the account.
            if (!link && reason.FindByCode(kWrongLogon)) attempts.Left = 0;
        }
    }

    void ThrowIfCancelled(const Attempts& attempts) const {
        const std::lock_guard lock(waits_->Mutex);
        if (waits_->IsClosed || (waits_->CancelledAt && !attempts.IsAfterCancel))
            throw Error(Messages::Canceled);
    }

    void Pause() {
        const std::chrono::seconds length(
            Backup::Utils::GetPeriodSeconds(settings_.ErrorHandling.ReattemptTimeFrame));
        std::unique_lock lock(waits_->Mutex);
        waits_->Changed.wait_for(lock, std::min(length, kLongestPause),
                                 [this] { return waits_->CancelledAt.has_value(); });
    }

    // Tells why there is no new link.
    bool TryConnect(Error& reason) {
        try {
            const auto link = std::make_shared<Link>(connect_(), waits_, sender_, dispatcher_);
            link->Start();
            OpenClientSession(*link);
            SetLink(link);
            return true;
        } catch (...) {
            reason = Common::ConvertAnyExceptionToError();
        }
        if (reason.FindByCode(kRefusedForGood)) throw reason;
        Common::TraceErrorAtLevel4(reason);
        return false;
    }

    void OpenClientSession(Link& link) {
        const auto reply = link.Call(kOpeningHandle, SerializeRequest(kOpenClientSession, session_),
                                     settings_.ConnectionTimeout, true);
        if (!reply) throw link.GetReason();
        Common::Guid session = session_;
        DecodeReply(*reply, Out(session));

        // An agent that has forgotten the session would carry out again what it has done already.
        has_given_up_ = session_ != Common::Guid() && session != session_;
        if (has_given_up_) throw Error(Messages::ConnectionClosed);
        session_ = session;
    }

    void SetLink(std::shared_ptr<Link> link) {
        const std::lock_guard lock(waits_->Mutex);
        link_.swap(link);
    }

    static Error MakeUnavailableError(const Error& reason) {
        return Error(Messages::NetworkUnavailable).AddReason(reason);
    }

    void AskToGoOn(Attempts& attempts, const Error& reason) {
        const Error error = MakeUnavailableError(reason);
        has_given_up_ = true;
        if (attempts.IsAfterCancel || settings_.ErrorHandling.SilentMode || !AskToRetry(error))
            throw error;
        has_given_up_ = false;
        attempts.Left = std::max(GetReattemptsCount(), 1u);
    }

    bool AskToRetry(const Error& error) const {
        uint32_t answer = 0;
        Core::NamedTexts response;
        GenerateContext()->ProcessEvent(ConvertErrorToMessage(error, kRetryOrCancel), answer,
                                        response);
        return ConvertResponse(response) == kRetry;
    }

    std::shared_ptr<GenericExecutionContext> GenerateContext() const {
        std::shared_ptr<GenericExecutionContext> context;
        contexts_->Generate(context);
        return context;
    }

    // The agent asks something, and waits for a call with the answer.
    void HandleServerEvent(uint64_t id, const Core::NamedTexts& event) {
        uint32_t answer = 0;
        Core::NamedTexts response;
        try {
            GenerateContext()->ProcessEvent(event, answer, response);
        } catch (...) {
            Common::TraceErrorAtLevel4(Common::ConvertAnyExceptionToError());
            answer = 1;
            response.clear();
        }
        Execute(SerializeRequest(kAnswerEvent, id, answer, response));
    }

    const AgentConnector connect_;
    const ExecutorSettings settings_;
    const std::shared_ptr<ExecutionContextProvider> contexts_;
    const std::shared_ptr<Waits> waits_ = std::make_shared<Waits>();
    Registration<CancelCallback> cancellation_;
    std::atomic<uint64_t> last_handle_ = kOpeningHandle;
    LimitedSender sender_;

    // Held for minutes by the call that connects. Only calls take it.
    std::mutex connecting_;
    bool has_given_up_ = false;
    Common::Guid session_;

    Concurrency::SimpleTaskWorkflow cancel_workflow_{{{nullptr, 1}, {}}};
    MethodDispatcher dispatcher_{{MakeMethod(
        kHandleEvent, true, [this](uint64_t id, uint64_t, const Core::NamedTexts& event) {
            HandleServerEvent(id, event);
        })}};
    std::shared_ptr<Link> link_;  // the current one; the last member, since it uses the others
};

}  // namespace

std::unique_ptr<RemoteRequestExecutor> CreateReconnectingRequestExecutor(
    AgentConnector connect, const ExecutorSettings& settings, Canceller& canceller,
    std::shared_ptr<ExecutionContextProvider> contexts) {
    auto executor = std::make_unique<ReconnectingRequestExecutor>(std::move(connect), settings,
                                                                  std::move(contexts));
    executor->Connect(canceller);
    return executor;
}

}  // namespace VizOdiziv
