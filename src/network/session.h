#pragma once

#include <chrono>
#include <functional>
#include <memory>

#include "network/stream_socket.h"

namespace Network {

class Session;

// Keeps sessions alive: session_keep_alive.h. Each registers itself, until it is closed.
class SessionChecker {
public:
    virtual ~SessionChecker() = default;
    virtual void Register(std::weak_ptr<Session> session, std::chrono::milliseconds interval) = 0;
    virtual void Unregister(const Session* session) = 0;
};

// Many channels over one stream socket. Both ends are alike: either opens channels, the other
// accepts each and hands it to its handler. A channel is a StreamSocket and keeps the session
// alive.
class Session {
public:
    virtual ~Session() = default;

    // With `wait` the peer has accepted the channel when this returns; otherwise what is sent
    // earlier follows then. Null when the session has ended. At most 252 bytes of connect data.
    virtual std::shared_ptr<StreamSocket> OpenChannel(ConstBytes connect_data, bool wait) = 0;

    // True as well while somebody sends. False when the session has ended.
    virtual bool SendKeepAlive() = 0;
    virtual void Interrupt() = 0;  // of the socket beneath

    // Ends all channels; from any thread. Then the handler is called no more. Data on its way has a
    // second: whoever has to know that the peer got it asks for an answer first.
    virtual void Close() = 0;
};

// Called on the session's own thread, which waits for it. A channel that it doesn't keep is closed.
using IncomingChannelHandler =
    std::function<void(std::shared_ptr<StreamSocket> channel, ConstBytes connect_data)>;

struct SessionCheck {
    std::shared_ptr<SessionChecker> Checker;  // may be null
    std::chrono::milliseconds Interval{};
};

// Throws when no thread can be had.
std::shared_ptr<Session> CreateSession(std::shared_ptr<StreamSocket> socket,
                                       IncomingChannelHandler handler = {},
                                       SessionCheck check = {});

}  // namespace Network
