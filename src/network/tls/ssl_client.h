#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "core/common/error.h"
#include "network/stream_socket.h"

namespace Network {

class CertificateObject;
class CheckCertificateCallback;

// Which side shows a certificate, and which side checks that of the other.
enum class CertificatePolicy : uint32_t {
    None = 0,
    ClientOnly = 1,  // refused
    ServerOnly = 2,
    Both = 3
};

enum class CipherPolicy : uint32_t { Default = 0, Anonymous = 1, Certified = 2, Any = 3 };

struct SSLClientSettings {
    CertificatePolicy Policy = CertificatePolicy::None;
    std::shared_ptr<CheckCertificateCallback> Callback;  // has the last word on the peer's
    Common::String CertificateLocation;                  // URI of our own certificate
    std::shared_ptr<CertificateObject> Certificate;      // our own; goes before the location
    CipherPolicy Ciphers = CipherPolicy::Default;
    bool PreferAes256 = false;
    std::string ServerName;  // sent to the server; empty for none
};

class SSLClient : public StreamSocket {
public:
    // A new handshake over the same socket, while nobody sends or receives. Throws as below.
    virtual void Restart() = 0;
};

// Encrypts what goes over a connected socket. Throws when the handshake fails; then the socket is
// of no use any more. What follows the encrypted part stays in the socket for whoever takes it
// over.
std::shared_ptr<SSLClient> CreateSSLClient(const SSLClientSettings& settings,
                                           std::shared_ptr<StreamSocket> socket);

}  // namespace Network
