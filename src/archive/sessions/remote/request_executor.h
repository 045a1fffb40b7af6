#pragma once

#include <functional>

#include "archive/sessions/remote/protocol.h"
#include "dto/agent_settings.h"
#include "tasks/execution_context.h"

namespace VizOdiziv {

// Makes a new connection to the agent, not started yet; throws. It may take a while, but not for
// ever. The thread that calls it may outlive the executor after a cancel.
using AgentConnector = std::function<std::shared_ptr<Connectivity::Connection>()>;

struct ExecutorSettings {
    // For the answer that opens a connection's session and, after a cancel, for all that is waited
    // for together.
    std::chrono::milliseconds ConnectionTimeout = std::chrono::seconds(30);
    ConfigurationManagement::ErrorConfiguration ErrorHandling;
};

// Makes the next call out of the reply to the one before; an empty one, or an exception, is the
// end. It runs on the thread of a connection, where it must wait for nothing.
using NextCall = std::function<RecordBytes(Connectivity::Packet reply)>;

struct CallSeries;

// Carries out calls on another agent. When the connection breaks they go out again over the next
// one, with the same handles: the agent answers what it has done already from the replies that it
// keeps. One that has forgotten them gets nothing any more.
//
// Any thread may call it.
class RemoteRequestExecutor {
public:
    // Takes what SerializeRequest makes, and gives the reply. Throws when there is none.
    virtual RecordBytes Execute(RecordBytes call) = 0;

    // Begins calls that follow one another while nobody waits. Where the connection breaks they
    // wait for whoever connects next. After a cancel nothing begins: the end of the session frees
    // all that is open over there.
    virtual std::shared_ptr<CallSeries> Start(RecordBytes call, NextCall next = {}) = 0;

    // Waits for the end of those calls, or for a cancel, and connects as Execute does. For all that
    // have begun it waits no longer than the time-out: an agent may never answer some of them.
    virtual void Finish(CallSeries& calls) = 0;
    virtual void FinishAll() = 0;

    virtual std::chrono::steady_clock::time_point GetConnectionTime() const = 0;  // of the last one

    // Ends the calls that wait with "Canceled.", at the latest after the time-out. Later calls
    // share that time, which the next cancel begins anew, and have one try to connect. The call
    // goes out over this connection and each later one; nobody waits for its answer. An empty one
    // doesn't.
    virtual void Cancel(RecordBytes call) = 0;

    virtual ~RemoteRequestExecutor() = default;
};

// Connects; throws when that fails for good. The canceller ends that, and nothing later. The
// context is asked on any thread, for as long as the executor lives: whether to go on without a
// connection, and what the agent wants to know. After a cancel nobody waits for its answer.
std::unique_ptr<RemoteRequestExecutor> CreateReconnectingRequestExecutor(
    AgentConnector connect, const ExecutorSettings& settings, Canceller& canceller,
    std::shared_ptr<GenericExecutionContext> context);

}  // namespace VizOdiziv
