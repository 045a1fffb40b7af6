/*
 * Takes calls that arrive as packets, runs them on worker threads and sends the replies. Process
 * hands a packet to Dispatch, which decodes it, finds the method and queues a task; the task goes
 * through Run, which completes a Reply. A Reply sends itself to the requests attached to it,
 * whether they came before or after its completion. Calls of a session share replies by handle, so
 * a repeated call gets the first one's result and isn't carried out twice.
 */
#include "archive/sessions/remote/method_dispatcher.h"

#include "archive/sessions/remote/call_context.h"
#include "archive/sessions/remote/messages.h"
#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "io/messages.h"
#include "tasks/function_task.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Connectivity::Connection;
using Serialization::FlatDeserializer;
using Serialization::FlatSerializer;

constexpr uint32_t kSessionlessWorkers = 8;
constexpr uint32_t kSessionWorkers = 256;

// A client asks again only for what was under way when the connection broke.
constexpr size_t kKeptReplies = kSessionWorkers;

// Of calls that belong to no session, since anybody may send them: how many wait, and how much all
// together bring along, with those at work. In memory it takes several times as much.
constexpr uint64_t kMostSessionless = 1024;
constexpr uint64_t kMostSessionlessBytes = 16 << 20;

// Behind it comes the result, if there is no error.
RecordBytes BuildReplyHead(uint8_t format_version, const Error& error, size_t result_size = 0) {
    FlatSerializer to(format_version, GetFlags(format_version));
    to.Write(1, error);
    // Only the size goes into the head: SendReply gets the result as a buffer of its own, which
    // spares a copy.
    if (!error) to.WriteBlobHead(2, result_size);
    return to.TakeResult();
}

// While this lives, the thread works for a call.
class ContextScope {
public:
    explicit ContextScope(Core::OperationalContext& context) {
        Common::TraceExceptionOf([&] { accessor_.SetContext(&context); });
    }
    ContextScope(const ContextScope&) = delete;
    ContextScope& operator=(const ContextScope&) = delete;
    // An exception that left a destructor would end the process, so it is traced instead.
    ~ContextScope() {
        Common::TraceExceptionOf([&] { accessor_.SetContext(nullptr); });
    }

private:
    Core::OperationalContextAccessorImpl accessor_;
};

void Run(const std::function<RecordBytes()>& call, Core::OperationalContext& context,
         Reply& reply) {
    RecordBytes result;
    // Failures become an error, so the reply is completed either way. The scope ends inside the
    // function, which takes the context off the thread before the reply goes out.
    const Error error = Common::CatchError([&] {
        const ContextScope scope(context);
        result = call();
    });
    Common::TraceErrorAtLevel1(error);
    reply.Complete(error, std::move(result));
}

// A workflow that can get no thread ends, and drops the calls that wait. Unlike those that Stop
// drops they are answered.
class DropObserver final : public Concurrency::TaskObserver {
public:
    DropObserver(std::shared_ptr<Reply> reply, Concurrency::TaskWorkflow& workflow)
        : reply_(std::move(reply)), workflow_(workflow) {}

private:
    void OnTaskExecuted() override {}
    void OnTaskCancelled() override {
        // Stop ends the workflows with DispatcherStopped, and by that code its drops are told from
        // others. If the reply is complete already, Complete does nothing.
        const Error reason = workflow_.GetError();
        if (reason && reason.GetCode() != Messages::DispatcherStopped.code)
            reply_->Complete(Error(Messages::RequestNotProcessed).AddReason(reason));
    }

    const std::shared_ptr<Reply> reply_;
    Concurrency::TaskWorkflow& workflow_;
};

}  // namespace

// ---- Replies

void Reply::Send(const Delivery& delivery) const {
    // Called without the mutex: head_ is set by then, and neither it nor result_ changes
    // afterwards. The pointer is weak, so a waiting reply doesn't keep a connection alive.
    const auto connection = delivery.Connection.lock();
    if (!connection)
        Common::TraceErrorAtLevel4(Error(Messages::ReplyClientGone, delivery.RequestId));
    else if (!connection->SendReply(delivery.RequestId, head_, result_))
        Common::TraceErrorAtLevel4(Error(Messages::ReplyNotSent, delivery.RequestId));
}

void Reply::Attach(const std::weak_ptr<Connection>& connection, uint64_t request_id) {
    const Delivery delivery{connection, request_id};
    {
        // An empty head_ means that the call is still under way. Complete checks and sets it under
        // the same mutex, so a request either joins those that wait or finds the finished reply,
        // and none is missed in between.
        const std::lock_guard lock(mutex_);
        if (head_.empty()) return waiting_.push_back(delivery);
    }
    Send(delivery);
}

bool Reply::IsComplete() {
    const std::lock_guard lock(mutex_);
    return !head_.empty();
}

void Reply::Complete(const Error& error, RecordBytes result) {
    std::unique_lock lock(mutex_);
    // The first completion counts and later ones are ignored.
    if (!head_.empty()) return;
    // Takes the size before the result is moved away on the next line.
    head_ = BuildReplyHead(format_version_, error, result.size());
    result_ = std::move(result);
    const auto deliveries = std::exchange(waiting_, {});
    // Sending may take long, and without the lock others can attach meanwhile.
    lock.unlock();
    for (const Delivery& delivery : deliveries) Send(delivery);
}

std::pair<std::shared_ptr<Reply>, bool> ClientSession::FindOrAddReply(uint64_t handle,
                                                                      uint8_t format_version) {
    const std::lock_guard lock(mutex_);
    // False tells the caller that the call is known and must not be run again.
    if (const auto known = replies_.find(handle); known != replies_.end())
        return {known->second, false};
    // Its reply has been dropped, so the call is refused rather than carried out a second time.
    if (forgotten_.contains(handle)) throw Error(Messages::ReplyNotSent, handle);
    // Drops finished replies until fewer than 256 are left. Those under way stay, so the number
    // may exceed 256 if too few are finished. The iterator moves on before the erasure, which
    // would invalidate it.
    for (auto next = replies_.begin(); replies_.size() >= kKeptReplies && next != replies_.end();) {
        const auto reply = next++;
        if (!reply->second->IsComplete()) continue;
        forgotten_.insert(reply->first);
        replies_.erase(reply);
    }
    return {replies_[handle] = std::make_shared<Reply>(format_version), true};
}

// ---- Calls

MethodDispatcher::MethodDispatcher(std::vector<RemoteMethod> methods, SessionFinder find_session)
    : find_session_(std::move(find_session)),
      sessionless_({{nullptr, kSessionlessWorkers}, kMostSessionless}),
      of_sessions_({{nullptr, kSessionWorkers}, {}}) {
    // For two methods of the same identity the later one counts. The map is filled before the
    // workflows start and only read afterwards, so FindMethod takes no lock.
    for (RemoteMethod& method : methods) methods_[method.Identity] = std::move(method);
    sessionless_.Start();
    of_sessions_.Start();
}

void MethodDispatcher::Stop() {
    const Error error(Messages::DispatcherStopped);
    // Terminates both before stopping either, so that neither goes on with its waiting calls while
    // the other is being stopped.
    of_sessions_.Terminate(error);
    sessionless_.Terminate(error);
    of_sessions_.Stop();
    sessionless_.Stop();
}

// Whatever Dispatch throws is answered here, to this one request. Dispatch sets format_version as
// soon as it has read it, so that the answer has the caller's format.
void MethodDispatcher::Process(const std::shared_ptr<Connection>& connection, uint64_t request_id,
                               Connectivity::Packet packet) {
    uint8_t format_version = kProtocolFormat;  // until the call tells its own
    try {
        Dispatch(connection, request_id, packet, format_version);
    } catch (...) {
        const Error reason = Common::ConvertAnyExceptionToError();
        Common::TraceErrorAtLevel1(reason);
        connection->SendReply(
            request_id,
            BuildReplyHead(format_version, Error(Messages::RequestNotProcessed).AddReason(reason)));
    }
}

const RemoteMethod& MethodDispatcher::FindMethod(const MethodIdentity& identity,
                                                 uint8_t version) const {
    const auto found = methods_.find(identity);
    Common::CheckExpression(found != methods_.end(), "it != container.end()");
    const RemoteMethod& method = found->second;
    // For a component at version 17, a method with FirstVersion 10 takes calls of versions 10 to
    // 17; 9 and 18 give the two different errors.
    if (version < method.FirstVersion)
        throw Error(Messages::MethodNotAvailable, identity.MethodId, identity.ComponentId, version);
    const uint32_t latest = GetComponentInfo(identity.ComponentId).GetContentVersion();
    if (version > latest)
        throw Error(Messages::MethodVersionNotSupported, version, identity.MethodId,
                    identity.ComponentId, latest);
    return method;
}

std::shared_ptr<void> MethodDispatcher::TakeRoom(size_t size) {
    // A guard, not an owner: its deleter gives the bytes back and leaves the dispatcher alone.
    // With 15 MiB taken, a packet of 2 MiB makes 17, which is over the 16 allowed; null is
    // returned, and the guard's end brings the sum back to 15.
    const std::shared_ptr<void> room(this, [this, size](void*) { sessionless_bytes_ -= size; });
    return (sessionless_bytes_ += size) <= kMostSessionlessBytes ? room : nullptr;
}

void MethodDispatcher::Dispatch(const std::shared_ptr<Connection>& connection, uint64_t request_id,
                                Connectivity::Packet packet, uint8_t& format_version) {
    FlatDeserializer call(packet.data(), packet.size(), Serialization::Utf8Strings);
    const uint64_t handle = call.ReadUInt64(1);
    // A view into the packet, so the body can be read only while the packet exists.
    const auto bytes = call.ReadBlobView(2);
    FlatDeserializer body(bytes.data(), bytes.size(), Serialization::Utf8Strings);
    format_version = body.GetFormatVersion();
    const uint32_t component = body.ReadUInt32(1);
    const RemoteMethod& method =
        FindMethod({component, body.ReadUInt32(2)}, body.GetContentVersion());

    // What is too much is dropped, here and below: whoever floods an agent may read no answers, and
    // this thread would wait for him.
    std::shared_ptr<void> room;
    if (method.IsSessionless && !(room = TakeRoom(packet.size()))) return;

    auto reply = std::make_shared<Reply>(format_version);
    if (!method.IsSessionless) {
        if (!find_session_) throw Error(Messages::StreamOperationNotSupported);
        bool is_first;
        std::tie(reply, is_first) =
            find_session_(*connection)->FindOrAddReply(handle, format_version);
        // The call is under way or done: this request just waits for the same reply, or gets it at
        // once.
        if (!is_first) return reply->Attach(connection, request_id);
    }
    reply->Attach(connection, request_id);
    try {
        const auto context = std::make_shared<SimpleOperationalContext>(*connection, format_version,
                                                                        body.GetContentVersion());
        // The task may run after the packet is gone, so what Prepare returns has to hold its own
        // data. It also holds the room, which keeps the bytes counted until the task is destroyed.
        auto task = std::make_shared<Concurrency::FunctionTask>(
            [call = method.Prepare(body), context, reply, room] { Run(call, *context, *reply); });
        // Separate workers, so that a flood of sessionless calls can't take those of the sessions.
        auto& workflow = method.IsSessionless ? sessionless_ : of_sessions_;
        // Added before the push, or a call dropped right after it could go unanswered.
        task->AddObserver(std::make_shared<DropObserver>(reply, workflow));
        // A refusal with an error is answered through the reply below; one without an error drops
        // the call in silence.
        if (!workflow.TryPushTask(std::move(task), 1)) Common::ThrowIfError(workflow.GetError());
    } catch (...) {
        // Whoever repeats the call has to hear of it, too.
        const Error reason = Common::ConvertAnyExceptionToError();
        Common::TraceErrorAtLevel1(reason);
        reply->Complete(Error(Messages::RequestNotProcessed).AddReason(reason));
    }
}

}  // namespace VizOdiziv
