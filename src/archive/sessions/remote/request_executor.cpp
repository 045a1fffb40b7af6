#include "archive/sessions/remote/request_executor.h"

#include <condition_variable>
#include <future>
#include <list>
#include <set>

#include "archive/sessions/remote/messages.h"
#include "archive/sessions/remote/method_dispatcher.h"
#include "backup/period_length.h"
#include "core/common/exception.h"
#include "core/file/messages.h"
#include "core/threads/thread_pool.h"
#include "network/browsing/messages.h"
#include "service/error_question.h"
#include "tasks/function_task.h"
#include "tasks/simple_task_workflow.h"

namespace VizOdiziv {

// A call as it goes out, over each connection in the same way.
struct OutgoingCall {
    uint64_t Handle;
    std::shared_ptr<const RecordBytes> Body;
};

struct CallSeries {
    NextCall Next;
    OutgoingCall Call;                                     // the one under way
    std::shared_ptr<Connectivity::ReplyHandler> Delivery;  // the last; null once it is answered
    std::condition_variable Ended;
    bool HasEnded = false;
};

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Common::Error;
using Connectivity::Connection;
using Connectivity::Packet;

constexpr MethodIdentity kOpenClientSession{ServerServices, 1}, kAnswerEvent{ServerServices, 2},
    kHandleEvent{ClientServices, 1};
constexpr uint32_t kRefusedForGood = 0x15E00D7;
constexpr uint32_t kRetryOrCancel = 0x20211, kRetry = 0x200;  // actions of the question
constexpr std::chrono::seconds kLongestPause(365 * 86400);
constexpr std::chrono::milliseconds kGraceForQuestions(1000);  // that are open at a cancel
constexpr uint64_t kOpeningHandle = 0;
constexpr Clock::time_point kNever = Clock::time_point::max();

// Whoever repeats a wrong password locks the account. A file that can't be read, as that of a
// policy, has the same code.
bool IsWrongPassword(const Error& error) {
    const Error refusal = error.FindByCode(Messages::AuthenticationFailed.code);
    return refusal && refusal.GetMessage() != Error(Messages::FileAccessDenied).GetMessage();
}

// What the calls of an executor wait for, each on a condition of its own. Nobody calls out, or lets
// go of a link, under its mutex.
struct Waits final : CancelCallback {
    explicit Waits(std::chrono::milliseconds timeout) : Timeout(timeout) {}

    void OnCancel() override { Cancel(false); }
    void Cancel(bool close) {
        const std::lock_guard lock(Mutex);
        End = Clock::now() + Timeout;
        IsClosed |= close;
        WakeAll();
    }
    void WakeAll() {  // for who holds the mutex
        for (std::condition_variable* const changed : waiting_) changed->notify_all();
    }

    // Waits until `end` at the latest, or as long as a cancel allows. Gives the condition, which is
    // asked under the mutex.
    template <class Condition>
    bool WaitFor(std::condition_variable& changed, Condition condition,
                 Clock::time_point end = kNever) {
        std::unique_lock lock(Mutex);
        const auto place = waiting_.insert(waiting_.end(), &changed);
        while (!condition() && !IsClosed && Clock::now() < std::min(end, End))
            changed.wait_until(lock, std::min(end, End));
        waiting_.erase(place);
        return condition();
    }
    // The same for what wakes all.
    template <class Condition>
    bool WaitFor(Condition condition, Clock::time_point end = kNever) {
        std::condition_variable changed;
        return WaitFor(changed, condition, end);
    }
    bool IsCancelled() const { return End != kNever; }

    const std::chrono::milliseconds Timeout;
    std::mutex Mutex;

    // How many series go on to their next call at the moment, for which they use the executor.
    int Continuing = 0;
    std::condition_variable NobodyContinues;

    // Of all that waits after a cancel, together: an agent that answers each call just in time
    // would hold up whoever stops.
    Clock::time_point End = kNever;
    bool IsClosed = false;  // the executor ends

private:
    std::list<std::condition_variable*> waiting_;
};

// Sends call after call on a thread of its own: an agent that takes nothing any more holds whoever
// sends, and those who wait for a reply have to look at their time.
class Sender {
public:
    Sender() { thread_.Start(); }

    void Send(std::shared_ptr<Connection> connection, const OutgoingCall& call,
              std::shared_ptr<Connectivity::ReplyHandler> handler,
              std::function<void()> on_failure) {
        const auto send = [=] {
            bool is_sent = false;
            Common::TraceExceptionOf(
                [&] { is_sent = SendCall(*connection, call.Handle, *call.Body, handler); });
            if (!is_sent) on_failure();
        };
        if (!thread_.PushTask(std::make_shared<Concurrency::FunctionTask>(send), 1)) on_failure();
    }

private:
    Concurrency::SimpleTaskWorkflow thread_{{{nullptr, 1, false}, {}}};
};

// One connection. It breaks once, for good.
class Link final : public std::enable_shared_from_this<Link>,
                   Connectivity::ConnectionStatusHandler,
                   Connectivity::ConnectionRequestHandler {
public:
    Link(std::shared_ptr<Connection> connection, std::shared_ptr<Waits> waits, Sender& sender,
         MethodDispatcher& dispatcher)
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
    Clock::time_point GetStart() const { return start_; }

    // Nobody waits until the call has gone out. A failure breaks the link.
    void Send(const OutgoingCall& call,
              const std::shared_ptr<Connectivity::ReplyHandler>& handler = {}) {
        sender_.Send(connection_, call, handler,
                     [link = shared_from_this()] { link->Break(Error(Messages::RequestNotSent)); });
    }

    // Sends it and waits for the reply.
    std::optional<RecordBytes> Execute(const OutgoingCall& call, Clock::time_point end) {
        const auto pending = std::make_shared<PendingCall>(waits_);
        Send(call, pending);
        WaitFor(
            pending->Changed, [&] { return pending->Reply.has_value(); }, end);
        const std::lock_guard lock(waits_->Mutex);
        return std::move(pending->Reply);
    }

    // The condition; false when the link broke, or the time was over, before it was true.
    template <class Condition>
    bool WaitFor(std::condition_variable& changed, Condition condition, Clock::time_point end) {
        waits_->WaitFor(
            changed, [&] { return condition() || is_broken_; }, end);
        const std::lock_guard lock(waits_->Mutex);
        return condition();
    }

    void Break(const Error& reason) {
        {
            const std::lock_guard lock(waits_->Mutex);
            if (!is_broken_) reason_ = reason;
            is_broken_ = true;
            waits_->WakeAll();
        }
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
            Changed.notify_one();
        }
        void OnRequestSent(Connection&, uint64_t, uint64_t) override {}

        std::condition_variable Changed;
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
    Sender& sender_;
    MethodDispatcher& dispatcher_;
    const Clock::time_point start_ = Clock::now();
    bool is_broken_ = false;
    Error reason_;
    const std::shared_ptr<Connection> connection_;
};

class ReconnectingRequestExecutor final : public RemoteRequestExecutor {
public:
    ReconnectingRequestExecutor(AgentConnector connect, const ExecutorSettings& settings,
                                std::shared_ptr<GenericExecutionContext> context)
        : connect_(std::move(connect)), settings_(settings), context_(std::move(context)) {}

    void Connect(Canceller& canceller) {
        const auto registration = canceller.RegisterCancelCallback(waits_);
        Attempts attempts{.Left = GetReattemptsCount()};
        Error reason;
        {
            const std::lock_guard lock(connecting_);
            ThrowIfCancelled(attempts);
            if (TryConnect(reason)) return;
            if (IsWrongPassword(reason)) attempts.Left = 0;
        }
        ConnectAgain(attempts, reason);
    }

    ~ReconnectingRequestExecutor() override {
        waits_->Cancel(true);
        {
            std::unique_lock lock(waits_->Mutex);
            waits_->NobodyContinues.wait(lock, [this] { return waits_->Continuing == 0; });
        }
        if (const auto link = GetLink()) link->Break(Error(Messages::ConnectionClosed));
        dispatcher_.Stop();
    }

    RecordBytes Execute(RecordBytes body) override {
        const OutgoingCall call = MakeCall(std::move(body));
        std::optional<RecordBytes> reply;
        KeepTrying([&](Link& link, Clock::time_point end) {
            reply = link.Execute(call, end);
            return reply.has_value();
        });
        return std::move(*reply);
    }

    std::shared_ptr<CallSeries> Start(RecordBytes body, NextCall next) override {
        const auto series =
            std::make_shared<CallSeries>(std::move(next), MakeCall(std::move(body)));
        {
            const std::lock_guard lock(waits_->Mutex);
            series->HasEnded = waits_->IsCancelled();
            if (series->HasEnded) return series;
            series_.insert(series);
        }
        Deliver(series);
        return series;
    }
    void Finish(CallSeries& series) override {
        WaitFor(series.Ended, [&] { return series.HasEnded; });
    }
    void FinishAll() override {
        WaitFor(
            all_ended_, [this] { return series_.empty(); }, GetEnd(settings_.ConnectionTimeout));
    }
    Clock::time_point GetConnectionTime() const override {
        const auto link = GetLink();
        return link ? link->GetStart() : kNever;
    }

    void Cancel(RecordBytes body) override {
        waits_->OnCancel();
        if (body.empty()) return;
        {
            const std::lock_guard lock(waits_->Mutex);
            cancel_ = MakeCall(std::move(body));
        }
        SendCancel();
    }

private:
    // Tries it over this link and the next ones until it is true. Throws when there is no link.
    template <class Try>
    void KeepTrying(const Try& succeeds) {
        for (Attempts attempts = StartAttempts();;) {
            ThrowIfCancelled(attempts);
            const auto link = GetLink();
            if (link && !link->IsBroken()) {
                attempts.IsSent = true;
                // After a cancel, half of the time is for the next link: this one may lead nowhere.
                const bool is_halved = attempts.IsAfterCancel && attempts.Left != 0;
                const auto end = is_halved ? GetEnd(settings_.ConnectionTimeout / 2) : kNever;
                if (succeeds(*link, end)) return;
                link->Break(Error(Messages::ConnectionClosed));
                Common::TraceErrorAtLevel4(link->GetReason());
            }
            ConnectAgain(attempts, link ? link->GetReason() : Error());
        }
    }

    // For what series bring about, until `latest` or a cancel: then it is of no use any more.
    template <class Condition>
    void WaitFor(std::condition_variable& changed, const Condition& condition,
                 Clock::time_point latest = kNever) {
        const auto is_over = [&] { return condition() || waits_->IsCancelled(); };
        {
            const std::lock_guard lock(waits_->Mutex);
            if (is_over()) return;
        }
        KeepTrying([&](Link& link, Clock::time_point) {
            return link.WaitFor(changed, is_over, latest) || Clock::now() >= latest;
        });
    }

    // What one call has left, whoever connects.
    struct Attempts {
        uint32_t Left = 0;
        bool IsAfterCancel = false;
        uint32_t Answers = 0;  // of the user, as far as they have been used up
        bool IsSent = false;
    };

    Attempts StartAttempts() const {
        const std::lock_guard lock(waits_->Mutex);
        const bool is_cancelled = waits_->IsCancelled();
        return {.Left = is_cancelled ? 1 : GetReattemptsCount(),
                .IsAfterCancel = is_cancelled,
                .Answers = answers_};
    }
    uint32_t GetReattemptsCount() const {
        const auto& handling = settings_.ErrorHandling;
        return handling.ReattemptOnError ? handling.ReattemptsCount : 0;
    }

    OutgoingCall MakeCall(RecordBytes body) {
        return {++last_handle_, std::make_shared<const RecordBytes>(std::move(body))};
    }

    // Over the current link. The agent carries it out once, however often it comes.
    void SendCancel() {
        std::unique_lock lock(waits_->Mutex);
        const auto link = link_;
        const auto cancel = cancel_;
        lock.unlock();
        if (link && cancel) link->Send(*cancel);
    }

    // ---- Series

    // Only the last delivery of a call counts: once the next call is under way, the answer to
    // another one would be taken for that.
    class Delivery final : public Connectivity::ReplyHandler {
    public:
        Delivery(ReconnectingRequestExecutor& executor, const std::shared_ptr<CallSeries>& series)
            : executor_(executor), waits_(executor.waits_), series_(series) {}

        void OnReply(Connection&, uint64_t, Packet reply) override {
            auto series = series_.lock();
            {
                const std::lock_guard lock(waits_->Mutex);
                if (waits_->IsClosed || !series || series->Delivery.get() != this) return;
                series->Delivery = nullptr;
                ++waits_->Continuing;
            }
            Common::TraceExceptionOf([&] { executor_.Continue(series, reply); });
            series = nullptr;  // what its last owner frees uses the executor, too
            const std::lock_guard lock(waits_->Mutex);
            if (--waits_->Continuing == 0) waits_->NobodyContinues.notify_all();
        }
        void OnRequestSent(Connection&, uint64_t, uint64_t) override {}

    private:
        ReconnectingRequestExecutor& executor_;
        const std::shared_ptr<Waits> waits_;
        const std::weak_ptr<CallSeries> series_;
    };

    // Over the current link. Without one, the call goes out again when there is the next.
    void Deliver(const std::shared_ptr<CallSeries>& series, bool is_first = true) {
        const auto delivery = std::make_shared<Delivery>(*this, series);
        std::unique_lock lock(waits_->Mutex);
        if (!is_first && !series->Delivery) return;  // it is answered, or isn't delivered yet
        series->Delivery = delivery;
        const OutgoingCall call = series->Call;
        const auto link = link_;
        lock.unlock();
        if (link && !link->IsBroken()) link->Send(call, delivery);
    }

    void Continue(const std::shared_ptr<CallSeries>& series, Packet reply) {
        RecordBytes body;
        if (series->Next) Common::TraceExceptionOf([&] { body = series->Next(reply); }, 4);
        if (!body.empty()) {
            {
                const std::lock_guard lock(waits_->Mutex);
                series->Call = MakeCall(std::move(body));
            }
            return Deliver(series);
        }
        series->Next = nullptr;  // which may begin another series
        const std::lock_guard lock(waits_->Mutex);
        series->HasEnded = true;
        series->Ended.notify_all();
        series_.erase(series);
        if (series_.empty()) all_ended_.notify_all();
    }

    // ---- Links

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
            if (is_connected && !attempts.IsSent) return;
            if (has_given_up_ && !is_connected) throw MakeUnavailableError(reason);
            if (attempts.Left == 0) AskToGoOn(attempts, reason);
            --attempts.Left;
            if (is_connected) return;
            if (!attempts.IsAfterCancel && GetReattemptsCount() != 0) Pause();
            ThrowIfCancelled(attempts);
            if (TryConnect(reason)) return ThrowIfCancelled(attempts);
            if (!link && IsWrongPassword(reason)) attempts.Left = 0;
        }
    }

    void ThrowIfCancelled(const Attempts& attempts) const {
        const std::lock_guard lock(waits_->Mutex);
        const bool is_over =
            attempts.IsAfterCancel ? Clock::now() >= waits_->End : waits_->IsCancelled();
        if (waits_->IsClosed || is_over) throw Error(Messages::Canceled);
    }

    void Pause() {
        const std::chrono::seconds length(
            Backup::Utils::GetPeriodSeconds(settings_.ErrorHandling.ReattemptTimeFrame));
        waits_->WaitFor([this] { return waits_->IsCancelled(); },
                        GetEnd(std::min(length, kLongestPause)));
    }

    // Tells why there is no new link.
    bool TryConnect(Error& reason) {
        try {
            const auto link = std::make_shared<Link>(ReachAgent(), waits_, sender_, dispatcher_);
            link->Start();
            OpenClientSession(*link);
            SetLink(link);
            SendCancel();
            return true;
        } catch (...) {
            reason = Common::ConvertAnyExceptionToError();
        }
        if (reason.FindByCode(kRefusedForGood)) throw reason;
        Common::TraceErrorAtLevel4(reason);
        return false;
    }

    // Works on another thread, which is left alone when the wait for it ends before: once the time
    // after a cancel is over, or `gives_up` is true and the grace over. The thread doesn't get the
    // environment of this one, which may work for a call of the agent: such an environment can't be
    // copied.
    template <class Work, class Condition>
    std::invoke_result_t<Work> WorkAside(Work work, Condition gives_up,
                                         std::chrono::milliseconds grace = 0ms) {
        const auto task =
            std::make_shared<std::packaged_task<std::invoke_result_t<Work>()>>(std::move(work));
        auto result = task->get_future();
        Common::CreateThread([task, waits = waits_] {
            (*task)();
            const std::lock_guard lock(waits->Mutex);
            waits->WakeAll();
        });
        const auto is_done = [&] { return result.wait_for(0s) == std::future_status::ready; };
        waits_->WaitFor([&] { return is_done() || gives_up(); });
        if (result.wait_for(grace) != std::future_status::ready) throw Error(Messages::Canceled);
        return result.get();
    }

    // An agent can spread its part of the log-on over minutes.
    std::shared_ptr<Connection> ReachAgent() {
        return WorkAside(connect_, [] { return false; });
    }

    void OpenClientSession(Link& link) {
        const auto body =
            std::make_shared<const RecordBytes>(SerializeRequest(kOpenClientSession, session_));
        const auto reply =
            link.Execute({kOpeningHandle, body}, GetEnd(settings_.ConnectionTimeout));
        if (!reply) {
            link.Break(Error(Messages::ConnectionClosed));
            throw link.GetReason();
        }
        Common::Guid session = session_;
        DecodeReply(*reply, Out(session));

        // An agent that has forgotten the session would carry out again what it has done already.
        has_given_up_ = session_ != Common::Guid() && session != session_;
        if (has_given_up_) throw Error(Messages::ConnectionClosed);
        session_ = session;
    }

    void SetLink(std::shared_ptr<Link> link) {
        std::set<std::shared_ptr<CallSeries>> series;
        {
            const std::lock_guard lock(waits_->Mutex);
            link_.swap(link);
            if (!waits_->IsCancelled()) series = series_;
        }
        for (const auto& calls : series) Deliver(calls, false);
    }

    static Clock::time_point GetEnd(Clock::duration length) { return Clock::now() + length; }

    static Error MakeUnavailableError(const Error& reason) {
        return Error(Messages::NetworkUnavailable).AddReason(reason);
    }

    // One answer holds for all calls that waited for it.
    void AskToGoOn(Attempts& attempts, const Error& reason) {
        if (attempts.IsAfterCancel || attempts.Answers == answers_) {
            const Error error = MakeUnavailableError(reason);
            const bool is_silent = attempts.IsAfterCancel || settings_.ErrorHandling.SilentMode;
            const bool goes_on = !is_silent && AskToRetry(error);
            ThrowIfCancelled(attempts);
            has_given_up_ = !goes_on;
            if (has_given_up_) throw error;
            ++answers_;
        }
        attempts.Answers = answers_;
        attempts.Left = std::max(GetReattemptsCount(), 1u);
    }

    bool AskToRetry(const Error& error) {
        bool goes_on = false;
        Common::TraceExceptionOf([&] {
            const Answer answer = Ask(ConvertErrorToMessage(error, kRetryOrCancel));
            goes_on = ConvertResponse(answer.Response) == kRetry;
        });
        return goes_on;
    }

    // The agent asks something, and waits for a call with the answer.
    void HandleServerEvent(uint64_t id, const Core::NamedTexts& event) {
        Answer answer{.Result = 1};
        Common::TraceExceptionOf([&] { answer = Ask(event); }, 4);
        Execute(SerializeRequest(kAnswerEvent, id, answer.Result, answer.Response));
    }

    struct Answer {
        uint32_t Result = 0;
        Core::NamedTexts Response = {};
    };

    // The user may think for days, but nobody waits for him after a cancel. The context must not
    // outlive the operation, so it isn't kept for his answer. But an agent that takes the question
    // back gets the time for it: its thread would return into an operation that has gone.
    Answer Ask(const Core::NamedTexts& event) {
        ThrowIfCancelled({});
        const auto ask = [event, context = std::weak_ptr(context_)] {
            GenericExecutionContext* const asked = context.lock().get();
            if (!asked) throw Error(Messages::Canceled);
            Answer answer;
            asked->ProcessEvent(event, answer.Result, answer.Response);
            return answer;
        };
        return WorkAside(
            ask, [this] { return waits_->IsCancelled(); }, kGraceForQuestions);
    }

    const AgentConnector connect_;
    const ExecutorSettings settings_;
    const std::shared_ptr<GenericExecutionContext> context_;
    const std::shared_ptr<Waits> waits_ = std::make_shared<Waits>(settings_.ConnectionTimeout);
    std::atomic<uint64_t> last_handle_ = kOpeningHandle;

    // Under the mutex of the waits, as the link.
    std::optional<OutgoingCall> cancel_;
    std::set<std::shared_ptr<CallSeries>> series_;  // that go on
    std::condition_variable all_ended_;

    // Held for minutes by the call that connects. Only calls take it.
    std::mutex connecting_;
    bool has_given_up_ = false;
    std::atomic<uint32_t> answers_ = 0;  // of the user, who wanted to go on
    Common::Guid session_;

    MethodDispatcher dispatcher_{{MakeMethod(
        kHandleEvent, true, [this](uint64_t id, uint64_t, const Core::NamedTexts& event) {
            HandleServerEvent(id, event);
        })}};
    Sender sender_;               // holds links, which use the others
    std::shared_ptr<Link> link_;  // the current one
};

}  // namespace

std::unique_ptr<RemoteRequestExecutor> CreateReconnectingRequestExecutor(
    AgentConnector connect, const ExecutorSettings& settings, Canceller& canceller,
    std::shared_ptr<GenericExecutionContext> context) {
    auto executor = std::make_unique<ReconnectingRequestExecutor>(std::move(connect), settings,
                                                                  std::move(context));
    executor->Connect(canceller);
    return executor;
}

}  // namespace VizOdiziv
