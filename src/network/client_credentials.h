#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/text/utf16.h"
#include "network/stream_socket.h"

namespace Network {

// One log-on: answers each token of the peer with the next one.
class ClientAuthHandler {
public:
    enum Status : uint32_t { Complete = 0, Continue = 1, Failed = 2 };

    virtual ~ClientAuthHandler() = default;
    virtual Status Step(ConstBytes peer_token, std::vector<uint8_t>& token) = 0;
};

class ClientAuthProvider {
public:
    virtual ~ClientAuthProvider() = default;
    virtual uint32_t GetMethods() const = 0;  // a mask
    virtual std::unique_ptr<ClientAuthHandler> CreateHandler(uint32_t method,
                                                             const Common::String& target,
                                                             const Common::String& user,
                                                             const Common::String& password) = 0;
};

// Knows user name and password (method 0), whose only copy goes with the first step. Where the
// connection itself tells who is there, nothing has to be sent. Other methods fail.
ClientAuthProvider& GetDefaultClientAuthProvider();

}  // namespace Network
