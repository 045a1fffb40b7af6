#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <set>

#include "archive/sessions/remote/protocol.h"
#include "tasks/simple_task_workflow.h"

namespace VizOdiziv {

// The answer to one call, in the call's format, for each delivery of it.
class Reply {
public:
    explicit Reply(uint8_t format_version) : format_version_(format_version) {}

    void Attach(const std::weak_ptr<Connectivity::Connection>& connection, uint64_t request_id);
    void Complete(const Common::Error& error, RecordBytes result = {});  // only the first counts
    bool IsComplete();

private:
    struct Delivery {
        std::weak_ptr<Connectivity::Connection> Connection;
        uint64_t RequestId;
    };
    void Send(const Delivery& delivery) const;

    const uint8_t format_version_;
    std::mutex mutex_;
    RecordBytes head_, result_;  // of the reply; they stay as they are once the call has ended
    std::vector<Delivery> waiting_;
};

// What an agent keeps of a client from one connection to the next.
class ClientSession {
public:
    // The reply under that handle; a new one for the first delivery, which has to run the call.
    // Throws when the call has run so long ago that its reply is gone.
    std::pair<std::shared_ptr<Reply>, bool> FindOrAddReply(uint64_t handle, uint8_t format_version);

private:
    std::mutex mutex_;
    std::map<uint64_t, std::shared_ptr<Reply>> replies_;
    std::set<uint64_t> forgotten_;  // those of older calls, which must not run again either
};

struct RemoteMethod {
    MethodIdentity Identity;
    uint8_t FirstVersion = 1;   // of the content, as callers have it; the latest is the component's
    bool IsSessionless = true;  // otherwise a call runs once, however often it is delivered

    // Reads the arguments at once; what it gives then runs the call on a worker, for its result.
    std::function<std::function<RecordBytes()>(Serialization::FlatDeserializer& body)> Prepare;
};

// Runs the calls that come over connections, and answers them.
class MethodDispatcher {
public:
    // Finds the session of whoever calls; throws without one.
    using SessionFinder = std::function<std::shared_ptr<ClientSession>(Connectivity::Connection&)>;

    explicit MethodDispatcher(std::vector<RemoteMethod> methods, SessionFinder find_session = {});
    ~MethodDispatcher() { Stop(); }

    // Drops the calls that wait, and waits for those at work. Later ones are refused.
    void Stop();

    // Comes back before the call has run.
    void Process(const std::shared_ptr<Connectivity::Connection>& connection, uint64_t request_id,
                 Connectivity::Packet packet);

private:
    void Dispatch(const std::shared_ptr<Connectivity::Connection>& connection, uint64_t request_id,
                  Connectivity::Packet packet, uint8_t& format_version);
    const RemoteMethod& FindMethod(const MethodIdentity& identity, uint8_t version) const;

    // For a sessionless call, which keeps it; null when there is none left.
    std::shared_ptr<void> TakeRoom(size_t size);

    std::map<MethodIdentity, RemoteMethod> methods_;
    const SessionFinder find_session_;
    std::atomic<uint64_t> sessionless_bytes_ = 0;
    Concurrency::SimpleTaskWorkflow sessionless_, of_sessions_;  // a slow kind holds up no other
};

// ---- Methods out of functions

namespace Detail {
template <class Parameter, class Value>
void WriteChanged(Serialization::FlatSerializer& to, uint8_t tag, const Value& value) {
    using Target = std::remove_reference_t<Parameter>;
    if constexpr (std::is_lvalue_reference_v<Parameter> && !std::is_const_v<Target>)
        Serialization::WriteField(to, tag, value);
}

template <class... Parameters>
struct ArgumentsOf {
    using Values = std::tuple<std::decay_t<Parameters>...>;

    static void WriteResult(Serialization::FlatSerializer& to, const Values& arguments) {
        uint8_t tag = 0;
        std::apply(
            [&](const auto&... values) { (WriteChanged<Parameters>(to, ++tag, values), ...); },
            arguments);
    }
};
template <class... Parameters>
ArgumentsOf<Parameters...> GetParameters(const std::function<void(Parameters...)>&);
}  // namespace Detail

// The arguments are those of the function; it changes the ones that it takes by plain reference.
template <class Function>
RemoteMethod MakeMethod(const MethodIdentity& identity, bool is_sessionless, Function function) {
    using Arguments = decltype(Detail::GetParameters(std::function(function)));
    RemoteMethod method{
        .Identity = identity, .FirstVersion = 1, .IsSessionless = is_sessionless, .Prepare = {}};
    method.Prepare = [function = std::move(function)](Serialization::FlatDeserializer& body) {
        auto arguments = std::make_shared<typename Arguments::Values>();
        uint8_t tag = 0;
        std::apply([&](auto&... values) { (Serialization::ReadField(body, ++tag, values), ...); },
                   *arguments);
        return [function, arguments, format = body.GetFormatVersion(),
                version = body.GetContentVersion()] {
            std::apply(function, *arguments);
            Serialization::FlatSerializer to(format, version, GetFlags(format));
            Arguments::WriteResult(to, *arguments);
            return to.TakeResult();
        };
    };
    return method;
}

}  // namespace VizOdiziv
