#pragma once

#include <openssl/x509_vfy.h>

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "core/common/error.h"

namespace Network {

// Errors without a text.
constexpr uint32_t kInvalidTime = 0x30002;
constexpr uint32_t kNoCertificateInFile = 0x303E9;
constexpr uint32_t kNoPrivateKey = 0x303F0;
constexpr uint32_t kUnknownKeyType = 0x303FC;
constexpr uint32_t kNotInFile = 0x30406;

// A private key as agents store it.
struct KeyData {
    uint32_t Type;  // 1 RSA, 3 DSA, 5 DH, 6 EC
    std::vector<uint8_t> Der;

    std::vector<uint8_t> GetBlob() const;  // the type (u32), then the key
};

enum class CertificateFormat : uint32_t { Der = 0, Pem = 1 };

struct CertificateExtension {
    std::string Name, Value;
};

struct CertificateValidity {
    int64_t NotBefore, NotAfter;  // milliseconds since 1970 (UTC)
};

// A certificate, with its private key where there is one, and the certificates that lead to its
// issuer. Copies share what OpenSSL keeps of them.
class CertificateObject {
public:
    // `file` is the path of the file that holds it, if any.
    explicit CertificateObject(std::shared_ptr<X509> certificate,
                               std::shared_ptr<EVP_PKEY> key = {}, Common::String file = {});

    // The certificate that OpenSSL is verifying, with its chain and the verdict so far.
    explicit CertificateObject(X509_STORE_CTX& verification);

    std::shared_ptr<CertificateObject> Clone() const;  // without verdict and chain

    bool IsVerified() const { return verify_error_ == X509_V_OK; }
    bool IsTimeInvalid() const;  // it was refused as expired, or as not valid yet
    bool IsSelfSigned() const;

    // "/C=DE/O=Org/CN=host"
    Common::String GetSubjectName() const;
    Common::String GetIssuerName() const;

    Common::String GetCommonName() const;  // of the subject; empty if it holds a zero

    // The host names of its extension; none of them if one holds a zero.
    std::vector<Common::String> GetSubjectAltNames() const;

    CertificateValidity GetValidity() const;  // throws kInvalidTime
    std::array<uint8_t, 20> GetThumbprint() const;
    std::vector<CertificateExtension> GetExtensions() const;

    // The "file" URI with the thumbprint, by which FindCertificateByUri finds just this one. Throws
    // kNotInFile when it came from no file.
    Common::String Path() const;

    // In PEM the private key follows, unencrypted.
    std::vector<uint8_t> GetCertificate(CertificateFormat format) const;

    bool HasPrivateKey() const { return key_ != nullptr; }
    KeyData GetPrivateKey() const;  // throws kNoPrivateKey or kUnknownKeyType

    std::vector<CertificateObject> GetChainOfTrust() const;
    void AddToChain(const std::vector<uint8_t>& der);

    // For calls of OpenSSL; the object keeps them.
    X509* GetX509() const { return certificate_.get(); }
    EVP_PKEY* GetKey() const { return key_.get(); }

private:
    std::shared_ptr<X509> certificate_;
    std::shared_ptr<EVP_PKEY> key_;
    Common::String file_;
    int verify_error_ = X509_V_OK;
    std::vector<std::shared_ptr<X509>> chain_;
};

// The certificates of a PEM file, or of all such files below a directory, where others are passed
// over. The location is a path or a "file" URI, which may choose one certificate by its thumbprint:
// "file:///etc/a.pem#" and 40 upper-case digits. What isn't there holds none; a file without
// certificates throws kNoCertificateInFile, a URI of another kind kNotInFile.
std::vector<std::shared_ptr<CertificateObject>> EnumCertificates(const Common::String& location);

// The first of them, or null.
std::shared_ptr<CertificateObject> FindCertificateByUri(const Common::String& location);

// Milliseconds since 1970 (UTC). Throws kInvalidTime for what is no time.
int64_t ConvertTime(const ASN1_TIME& time);

}  // namespace Network
