#pragma once

#include <openssl/types.h>

#include <cstdint>

#include "core/common/error.h"
#include "network/tls/certificates.h"

namespace Network {

// One certificate of the peer's chain, and what is known of it.
struct CertificateCheckInfo {
    Common::String HostName;  // that the certificate must bear
    uint32_t Value = 0;       // the callback's own
    int32_t Error = -1;       // OpenSSL's; -1 for none
    int32_t Depth = 0;        // 0: the peer's own certificate
    enum : uint32_t { Verified = 1, Rejected = 3, WrongHostName = 4 } Status = Verified;
};

// Decides whether a peer is trusted, on the thread of the handshake. For other agents that is
// PolicyBasedCallback in network/browsing/service_connector.cpp.
class CheckCertificateCallback {
public:
    virtual ~CheckCertificateCallback() = default;
    virtual bool Check(const CertificateObject& certificate, CertificateCheckInfo& info) = 0;

    // Whether it is asked for those certificates, too, that OpenSSL has accepted.
    virtual bool CheckEveryCertificate() const { return false; }
};

// Lets the handshake check the peer's certificate. No authority is known to it, so that without a
// callback, which must outlive the connection, every peer is refused.
void VerifyPeer(SSL& ssl, CheckCertificateCallback* callback);

// Accepts a certificate that bears `HostName`, whatever the case of its letters; no patterns.
class CheckCertificateAgainstHostname final : public CheckCertificateCallback {
public:
    bool Check(const CertificateObject& certificate, CertificateCheckInfo& info) override;
};

}  // namespace Network
