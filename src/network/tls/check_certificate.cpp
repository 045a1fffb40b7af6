/*
 * Lets a CheckCertificateCallback decide over the peer's certificates during the handshake.
 * VerifyPeer stores the callback with the connection, VerifyCertificate fetches it from there
 * whenever OpenSSL reports a step, and Judge turns its answer into the verdict.
 */
#include "network/tls/check_certificate.h"

#include <openssl/ssl.h>

#include <algorithm>

#include "core/common/tracing.h"

namespace Network {
namespace {

// For each certificate of the chain, from the issuer's side on, and for each fault that OpenSSL
// finds in one.
bool Judge(bool is_accepted, X509_STORE_CTX& verification, CheckCertificateCallback* callback) {
    // Without a callback OpenSSL's own verdict stands.
    if (!callback || (is_accepted && !callback->CheckEveryCertificate())) return is_accepted;

    if (!X509_STORE_CTX_get_current_cert(&verification)) return false;  // a fault of the chain
    const CertificateObject certificate(verification);
    CertificateCheckInfo info;
    if (certificate.IsVerified()) {
        // Comparing pointers suffices, as CertificateObject shares the certificate instead of
        // copying it. An accepted issuer gets depth -1.
        const bool is_peer = certificate.GetX509() == X509_STORE_CTX_get0_cert(&verification);
        info.Depth = is_peer ? 0 : -1;
    } else {
        info.Error = X509_STORE_CTX_get_error(&verification);
        info.Depth = X509_STORE_CTX_get_error_depth(&verification);
        info.Status = CertificateCheckInfo::Rejected;
    }
    // Accepting doesn't clear an error that OpenSSL has recorded, so SSL_get_verify_result can
    // still report it after the handshake.
    if (callback->Check(certificate, info)) return true;
    // Otherwise the handshake's failure wouldn't name the host as its reason.
    if (info.Status == CertificateCheckInfo::WrongHostName)
        X509_STORE_CTX_set_error(&verification, X509_V_ERR_HOSTNAME_MISMATCH);
    return false;
}

// What can't be asked hasn't been checked: the peer is refused.
int VerifyCertificate(int is_accepted, X509_STORE_CTX* verification) {
    bool result = false;
    Common::TraceExceptionOf([&] {
        const auto* ssl = static_cast<const SSL*>(
            X509_STORE_CTX_get_ex_data(verification, SSL_get_ex_data_X509_STORE_CTX_idx()));
        result = Judge(is_accepted, *verification,
                       static_cast<CheckCertificateCallback*>(SSL_get_app_data(ssl)));
    });
    return result;
}

}  // namespace

void VerifyPeer(SSL& ssl, CheckCertificateCallback* callback) {
    SSL_set_app_data(&ssl, callback);
    SSL_set_verify(&ssl, SSL_VERIFY_PEER, VerifyCertificate);
    SSL_set_verify_depth(&ssl, 10);
}

bool CheckCertificateAgainstHostname::Check(const CertificateObject& certificate,
                                            CertificateCheckInfo& info) {
    // The caller fills in `HostName` beforehand; an empty one matches nothing, since empty names
    // are skipped. The common name counts even beside alternative names.
    std::vector<Common::String> names = certificate.GetSubjectAltNames();
    names.push_back(certificate.GetCommonName());
    const std::string host = Common::Utf8FromUtf16(info.HostName);
    const bool matches = std::any_of(names.begin(), names.end(), [&](const Common::String& name) {
        return !name.empty() &&
               !OPENSSL_strcasecmp(Common::Utf8FromUtf16(name).c_str(), host.c_str());
    });
    if (!matches) info.Status = CertificateCheckInfo::WrongHostName;
    return matches;
}

}  // namespace Network
