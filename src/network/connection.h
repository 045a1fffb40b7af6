#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "agent/operational_context.h"
#include "core/common/error.h"
#include "network/security_token.h"
#include "network/stream_socket.h"

// Requests and replies between two agents over one stream. Both ends are alike and number their
// requests by themselves.
namespace Connectivity {

class Connection;
using Packet = Network::ConstBytes;  // the body of a message; valid during the call

struct ConnectionInfo {
    Common::String Text;
    uint32_t Value = 1;
    bool IsElevated = false;  // whom UserInfo takes for an administrator

    // What the peer says of itself: nothing may be allowed on its word.
    bool IsAdministrator = false;

    uint8_t Version[2] = {0, 0};
};

// The handlers are called one at a time, on the connection's own thread. They may call the
// connection, send, close it and let go of it. They must not wait for a reply, nor send much: two
// agents that both do would wait for each other. The setter for another handler, and the
// connection's destructor, wait for a call in progress; then none follows.
class ConnectionStatusHandler {
public:
    virtual ~ConnectionStatusHandler() = default;
    virtual void OnDisconnect(Connection& connection) = 0;  // once; not after a Close on this side

    // What a handler threw, or a lack of memory. It ends the connection: OnDisconnect follows.
    virtual void OnError(Connection& connection, const Common::Error& error) = 0;
    virtual void OnConnectionInfo(Connection& connection, const ConnectionInfo& info) = 0;
};

class ConnectionRequestHandler {
public:
    virtual ~ConnectionRequestHandler() = default;
    virtual void OnRequest(Connection& connection, uint64_t id, Packet request) = 0;
    virtual void OnRequestKind2(Connection& connection, uint64_t id, Packet request) = 0;
    virtual void OnRequestAbandoned(Connection& connection, uint64_t id) = 0;
};

class ReplyHandler {
public:
    virtual ~ReplyHandler() = default;
    virtual void OnReply(Connection& connection, uint64_t id, Packet reply) = 0;

    // On the thread of SendRequest; the reply may have come before.
    virtual void OnRequestSent(Connection& connection, uint64_t id, uint64_t cookie) = 0;
};

// Any thread may call it. Its destruction ends it, and tells the peer which requests nobody waits
// for any more, unless the stream has ended by then. A message of more than 1 GiB from the peer
// ends it, too.
class Connection {
public:
    virtual ~Connection() = default;

    virtual void SetConnectionStatusHandler(ConnectionStatusHandler* handler) = 0;
    virtual void SetConnectionRequestHandler(ConnectionRequestHandler* handler) = 0;
    virtual void Start() = 0;  // receives from now on; throws when no thread can be had
    virtual void Close() = 0;
    virtual bool IsConnected() const = 0;

    // True when the request has been sent: its reply or OnDisconnect follows, or came already. The
    // reply is dropped when the handler has gone. False for a request of 4 GiB or more, too.
    // Requests and replies may have their end in a second piece. Who waits for a reply does so in
    // archive/sessions/remote/request_executor.cpp.
    virtual bool SendRequest(Packet request, std::weak_ptr<ReplyHandler> handler, uint64_t cookie,
                             Packet end = {}) = 0;
    virtual bool CancelRequest(uint64_t id) = 0;  // its reply is dropped
    virtual bool SendReply(uint64_t id, Packet reply, Packet end = {}) = 0;

    virtual ConnectionInfo GetConnectionInfo() const = 0;  // the peer's, once it has come
    virtual std::shared_ptr<Core::UserInfo> GetUserInfo() const = 0;  // throws without a token
    virtual int64_t GetCreationValue() const = 0;
};

// A connection that isn't started yet. The peer's user is only known to whoever logged him on.
std::shared_ptr<Connection> CreateClientStreamSocketConnection(
    std::shared_ptr<Network::StreamSocket> socket, const ConnectionInfo& info,
    Security::TokenSource user = {});

// Tells the peer whether the calling thread works for an administrator.
std::shared_ptr<Connection> CreateClientStreamSocketConnectionCheckAdminAtSource(
    std::shared_ptr<Network::StreamSocket> socket);

}  // namespace Connectivity
