#include "network/tls/ssl_client.h"

#include <openssl/err.h>
#include <openssl/ssl.h>
#include <poll.h>

#include <algorithm>
#include <chrono>
#include <climits>
#include <cstring>
#include <mutex>

#include "core/common/tracing.h"
#include "network/tls/check_certificate.h"
#include "network/tls/messages.h"
#include "network/tls/ssl_utils.h"

namespace Network {
namespace {

using Common::Error;
using Crypto::OpenSslPointer;

constexpr uint32_t kConnection = 0x30412;
constexpr uint32_t kUntrusted = 0x30408;
constexpr uint32_t kReadFailed = 0x30411;

// Threads of the pool keep what OpenSSL has given them. What begins before the pool ends after it.
[[maybe_unused]] const int kIsInitialised = OPENSSL_init_ssl(0, nullptr);

// As much is encrypted at once, in several records, and sent together.
constexpr size_t kPart = 64 << 10;

// As much goes into a writable socket without a wait.
constexpr size_t kSmallPart = 1 << 10;

// What may wait to be sent: more comes only of a peer that provokes answers and doesn't read them.
constexpr size_t kMostOutput = 2 * kPart;

void Trace(const std::string& text, uint32_t code = 0) {
    Common::TraceTextMessage(1, 3, code, text.c_str());
}

// The two ways between OpenSSL and whoever moves the bytes: OpenSSL never waits for the peer. It
// asks for no more than the rest of a record, so that nothing is received that follows the last.
struct Ciphertext {
    std::vector<uint8_t> Output;  // to be sent
    ConstBytes Input;             // received, not read yet
    size_t Wanted = 0;            // what OpenSSL lacks to go on
};

int WriteOutput(BIO* bio, const char* data, size_t size, size_t* written) {
    auto& output = static_cast<Ciphertext*>(BIO_get_data(bio))->Output;
    output.insert(output.end(), data, data + size);
    *written = size;
    return 1;
}

int ReadInput(BIO* bio, char* buffer, size_t size, size_t* read) {
    auto& ciphertext = *static_cast<Ciphertext*>(BIO_get_data(bio));
    BIO_clear_retry_flags(bio);
    *read = std::min(size, ciphertext.Input.size());
    if (*read == 0) {
        ciphertext.Wanted = size;
        BIO_set_retry_read(bio);
        return 0;
    }
    std::memcpy(buffer, ciphertext.Input.data(), *read);
    ciphertext.Input = ciphertext.Input.subspan(*read);
    return 1;
}

long Control(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH; }

BIO* MakeBio(Ciphertext& ciphertext) {
    // Never freed: connections may be in use while the process ends.
    static BIO_METHOD* const method = [] {
        BIO_METHOD* created = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "records");
        if (!created) throw std::bad_alloc();
        BIO_meth_set_write_ex(created, WriteOutput);
        BIO_meth_set_read_ex(created, ReadInput);
        BIO_meth_set_ctrl(created, Control);
        return created;
    }();
    BIO* bio = BIO_new(method);
    if (!bio) return nullptr;
    BIO_set_data(bio, &ciphertext);
    BIO_set_init(bio, 1);
    return bio;
}

// All connections share it, since it takes longer to make than a handshake. What differs is set for
// each connection.
SSL_CTX& GetContext() {
    static const OpenSslPointer<SSL_CTX, SSL_CTX_free> context = [] {
        OpenSslPointer<SSL_CTX, SSL_CTX_free> created(SSL_CTX_new(TLS_client_method()));
        if (!created) throw RaiseSslError(Error(kConnection));

        // Anonymous suites end with TLS 1.2, and so does going on in plain text. A new handshake
        // on the way would make a sender wait for the receiver.
        SSL_CTX_set_max_proto_version(created.get(), TLS1_2_VERSION);
        SSL_CTX_set_options(created.get(), SSL_OP_NO_RENEGOTIATION);
        return created;
    }();
    return *context;
}

std::string GetCipherList(const SSLClientSettings& settings) {
    const bool is_256 = settings.PreferAes256;
    switch (settings.Ciphers) {
        case CipherPolicy::Anonymous:  // some builds of OpenSSL know only the second pair
            return is_256 ? "ADH-AES256-SHA:ADH-AES128-SHA:AECDH-AES256-SHA:AECDH-AES128-SHA"
                          : "ADH-AES128-SHA:ADH-AES256-SHA:AECDH-AES128-SHA:AECDH-AES256-SHA";
        case CipherPolicy::Certified:
            return is_256 ? "AES256:AES128:!ADH:ALL" : "AES128:AES256:!ADH:ALL";
        case CipherPolicy::Any:
            return is_256 ? "DHE-RSA-AES256-SHA:DHE-RSA-AES128-SHA:ALL"
                          : "DHE-RSA-AES128-SHA:DHE-RSA-AES256-SHA:ALL";
        default:
            return {};
    }
}

bool VerifiesPeer(const SSLClientSettings& settings) {
    return settings.Policy != CertificatePolicy::None;
}

// Checks the policy, and finds our own certificate where it asks for one.
SSLClientSettings Complete(SSLClientSettings settings) {
    switch (settings.Policy) {
        case CertificatePolicy::None:
        case CertificatePolicy::ServerOnly:
            settings.Certificate.reset();
            return settings;
        case CertificatePolicy::ClientOnly:
            throw Error(Messages::CertificatePolicyDisabled);
        case CertificatePolicy::Both:
            if (settings.Certificate) return settings;
            if (settings.CertificateLocation.empty()) break;
            settings.Certificate = FindCertificateByUri(settings.CertificateLocation);
            if (settings.Certificate) return settings;
            throw Error(Messages::CertificateNotFound).With("path", settings.CertificateLocation);
    }
    throw Error(Messages::CertificatePolicyCorrupted);
}

void AppendWithLength(std::vector<uint8_t>& state, ConstBytes data) {
    Append(state, {AsBytes(static_cast<uint32_t>(data.size())), data});
}

class SSLClientImpl final : public SSLClient {
public:
    SSLClientImpl(const SSLClientSettings& settings, std::shared_ptr<StreamSocket> socket)
        : settings_(Complete(settings)), socket_(std::move(socket)) {
        Restart();
    }

    void Restart() override;

    bool SetNoDelay(bool on) override { return socket_->SetNoDelay(on); }
    void SetTimeouts(std::chrono::milliseconds send, std::chrono::milliseconds receive) override {
        socket_->SetTimeouts(send, receive);
    }
    bool Interrupt() override { return socket_->Interrupt(); }
    int GetDescriptor() const override { return socket_->GetDescriptor(); }
    uint32_t GetType() const override { return socket_->GetType(); }

    bool Send(ConstBytes first, ConstBytes second, ConstBytes third) override;
    size_t Receive(MutableBytes first, MutableBytes second, bool partial) override;
    void ShutdownSend() override {
        SendAlerts(true);
        socket_->ShutdownSend();
    }
    void Serialize(std::vector<uint8_t>& state, Common::Descriptor& descriptor) override;

private:
    void Init();
    void SetCipherList();
    void SetCertificate();
    void Connect();
    bool Encrypt(ConstBytes data);
    size_t Decrypt(MutableBytes buffer, bool& wants_input);
    bool SendOutput(size_t most = SIZE_MAX);
    bool HasOutput();
    void SendAlerts(bool says_goodbye = false);
    bool ReceiveInput();

    const SSLClientSettings settings_;
    const std::shared_ptr<StreamSocket> socket_;

    std::mutex sending_;  // of who sends ciphertext; taken before the other one
    std::vector<uint8_t> sent_;
    bool is_cut_ = false;  // the peer lacks a part, and can't read what comes later

    std::vector<uint8_t> received_;  // only the receiving thread uses it, and ciphertext_.Input

    std::mutex mutex_;  // of the two below; nobody waits for the peer while he holds it
    Ciphertext ciphertext_;
    OpenSslPointer<SSL, SSL_free> ssl_;
};

// ---- The handshake ------------------------------------------------------------------------

void SSLClientImpl::Restart() {
    const std::lock_guard lock(sending_);
    Init();
    Connect();
}

void SSLClientImpl::Init() {
    const std::lock_guard lock(mutex_);
    ERR_clear_error();
    ciphertext_ = {};
    ssl_.reset(SSL_new(&GetContext()));
    BIO* bio = ssl_ ? MakeBio(ciphertext_) : nullptr;
    if (!bio) throw RaiseSslError(Error(Messages::SslConnectionNotCreated));
    SSL_set_bio(ssl_.get(), bio, bio);

    // Anonymous suites need level 0, the 1024-bit parameters of older peers no more than 1.
    SSL_set_security_level(ssl_.get(), settings_.Ciphers == CipherPolicy::Anonymous ? 0 : 1);
    SetCipherList();
    if (VerifiesPeer(settings_)) VerifyPeer(*ssl_, settings_.Callback.get());
    if (settings_.Certificate) SetCertificate();
}

void SSLClientImpl::SetCipherList() {
    std::string list = GetCipherList(settings_);
    if (list.empty()) return;
    if (VerifiesPeer(settings_)) list += ":!aNULL";  // they'd leave nothing to verify
    if (!SSL_set_cipher_list(ssl_.get(), list.c_str()))
        throw Error(Messages::SslCipherListNotSet)
            .With("ServerName", settings_.ServerName)
            .AddReason(RaiseSslError(Error(Messages::SslAlgorithmsNotSet)));
}

// Without its key a certificate is of no use, and none is shown.
void SSLClientImpl::SetCertificate() {
    const CertificateObject& certificate = *settings_.Certificate;
    if (!certificate.HasPrivateKey()) return;
    if (SSL_use_certificate(ssl_.get(), certificate.GetX509()) != 1)
        throw RaiseSslError(Error(Messages::CertificateNotUsable));
    if (!X509_check_private_key(certificate.GetX509(), certificate.GetKey()))
        throw Error(Messages::PrivateKeyDoesNotMatch);
    if (SSL_use_PrivateKey(ssl_.get(), certificate.GetKey()) != 1)
        throw RaiseSslError(Error(Messages::PrivateKeyNotUsable));
    for (const CertificateObject& issuer : certificate.GetChainOfTrust())
        if (SSL_add1_chain_cert(ssl_.get(), issuer.GetX509()) != 1)
            throw RaiseSslError(Error(Messages::CertificateNotUsable));
}

void SSLClientImpl::Connect() {
    const auto fail = [&] {
        Error error(Messages::SslConnectionFailed);
        error.With("ServerName", settings_.ServerName);
        if (ERR_GET_REASON(ERR_peek_last_error()) == SSL_R_CERTIFICATE_VERIFY_FAILED)
            error.AddReason(Error(
                kUntrusted, X509_verify_cert_error_string(SSL_get_verify_result(ssl_.get()))));
        return RaiseSslError(std::move(error));
    };
    if (!settings_.ServerName.empty() &&
        !SSL_set_tlsext_host_name(ssl_.get(), settings_.ServerName.c_str()))
        throw fail();

    for (bool is_connected = false; !is_connected;) {
        Error error;
        {
            const std::lock_guard lock(mutex_);
            ERR_clear_error();
            const int result = SSL_connect(ssl_.get());
            is_connected = result == 1;
            if (!is_connected && SSL_get_error(ssl_.get(), result) != SSL_ERROR_WANT_READ)
                error = fail();
        }
        const bool is_sent = SendOutput();  // after a failure, the alert that tells why
        Common::ThrowIfError(error);
        if (!is_sent || (!is_connected && !ReceiveInput())) throw fail();
    }

    const long verdict = SSL_get_verify_result(ssl_.get());
    if (verdict != X509_V_OK)
        Trace("Verify result for certificate is " + std::to_string(verdict) + ".", kUntrusted);
    Trace(std::string("SSL connection using ") + SSL_get_cipher_name(ssl_.get()));
}

// ---- Sending ------------------------------------------------------------------------------

bool SSLClientImpl::Send(ConstBytes first, ConstBytes second, ConstBytes third) {
    std::vector<uint8_t> joined;
    if (first.size() + second.size() + third.size() <= SSL3_RT_MAX_PLAIN_LENGTH) {
        Append(joined, {first, second, third});  // a record for each takes longer
        first = joined;
        second = third = {};
    }
    {
        const std::lock_guard lock(sending_);
        size_t unsent = 0;
        for (ConstBytes piece : {first, second, third}) {
            while (!piece.empty()) {
                const ConstBytes part = piece.first(std::min(piece.size(), kPart - unsent));
                if (!Encrypt(part)) return false;
                piece = piece.subspan(part.size());
                unsent += part.size();
                if (unsent == kPart && !SendOutput()) return false;
                unsent %= kPart;
            }
        }
        if (!SendOutput()) return false;
    }
    SendAlerts();
    return true;
}

bool SSLClientImpl::Encrypt(ConstBytes data) {
    const std::lock_guard lock(mutex_);
    ERR_clear_error();
    if (SSL_write(ssl_.get(), data.data(), data.size()) > 0) return true;
    Trace("SSL Error: SSL_write failed\n");
    return false;
}

// For who holds `sending_`.
bool SSLClientImpl::SendOutput(size_t most) {
    {
        const std::lock_guard lock(mutex_);
        std::vector<uint8_t>& output = ciphertext_.Output;
        sent_.clear();
        if (output.size() <= most) {
            sent_.swap(output);
        } else {
            sent_.assign(output.begin(), output.begin() + most);
            output.erase(output.begin(), output.begin() + most);
        }
    }
    if (!is_cut_ && !sent_.empty() && !socket_->Send(sent_)) {
        Trace("SSL Error: Premature close\n");
        is_cut_ = true;
    }
    return !is_cut_;
}

bool SSLClientImpl::HasOutput() {
    const std::lock_guard lock(mutex_);
    return !ciphertext_.Output.empty();
}

// Sends what OpenSSL says by itself, unless another thread sends, whose task it is then. What the
// peer doesn't take at once, or within a second for a goodbye, goes with what is sent next.
void SSLClientImpl::SendAlerts(bool says_goodbye) {
    const std::unique_lock lock(sending_, std::try_to_lock);
    if (!lock || GetDescriptor() < 0) return;
    if (says_goodbye) {
        const std::lock_guard output(mutex_);
        ERR_clear_error();
        if (!(SSL_get_shutdown(ssl_.get()) & SSL_SENT_SHUTDOWN)) SSL_shutdown(ssl_.get());
    }
    using namespace std::chrono;
    const auto end = steady_clock::now() + seconds(says_goodbye);
    const auto can_send = [&] {
        pollfd entry{GetDescriptor(), POLLOUT, 0};
        const auto left = ceil<milliseconds>(end - steady_clock::now()).count();
        return poll(&entry, 1, static_cast<int>(std::max(left, 0L))) == 1;
    };
    while (!is_cut_ && HasOutput() && can_send()) SendOutput(kSmallPart);
}

// ---- Receiving ----------------------------------------------------------------------------

size_t SSLClientImpl::Receive(MutableBytes first, MutableBytes second, bool partial) {
    size_t received = 0;
    for (MutableBytes piece : {first, second}) {
        while (!piece.empty()) {
            bool wants_input = false;
            const size_t count = Decrypt(piece, wants_input);
            received += count;
            piece = piece.subspan(count);
            if (count > 0) continue;
            if (!wants_input || (partial && received > 0) || !ReceiveInput()) return received;
        }
    }
    return received;
}

size_t SSLClientImpl::Decrypt(MutableBytes buffer, bool& wants_input) {
    int count;
    bool has_output;
    {
        const std::lock_guard lock(mutex_);
        ERR_clear_error();
        count = SSL_read(ssl_.get(), buffer.data(), std::min<size_t>(buffer.size(), INT_MAX));
        const int result = SSL_get_error(ssl_.get(), count);
        wants_input = result == SSL_ERROR_WANT_READ && ciphertext_.Output.size() <= kMostOutput;
        if (result == SSL_ERROR_ZERO_RETURN) {
            Trace("SSL Error: Connection closed\n");
        } else if (count <= 0 && !wants_input) {
            Trace("SSL Error: SSL_read failed\n", kReadFailed);
            RaiseSslError({});
        }
        has_output = !ciphertext_.Output.empty();
    }
    if (has_output) SendAlerts();
    return std::max(count, 0);
}

// Receives as much as OpenSSL asked for. What came before an interruption isn't lost.
bool SSLClientImpl::ReceiveInput() {
    if (received_.size() < ciphertext_.Wanted) received_.resize(ciphertext_.Wanted);
    const MutableBytes wanted(received_.data(), ciphertext_.Wanted);
    ciphertext_.Input = wanted.first(socket_->Receive(wanted));
    if (ciphertext_.Input.size() == wanted.size()) return true;
    Trace("SSL Error: Premature close\n");
    return false;
}

// ---- Handing over -------------------------------------------------------------------------

//     u8 1 | u32 mode, 0 for a client | u8 certificate policy | u8 1 | u32 cipher policy
//     u32 length, TLS session | u32 length, own certificate | u32 length, its key: all in DER
//     state of the socket beneath | u8 2 | u32 length, location of the certificate in UTF-16
void SSLClientImpl::Serialize(std::vector<uint8_t>& state, Common::Descriptor& descriptor) {
    Trace("Serializing SSL socket");
    state.clear();
    descriptor = Common::Descriptor();
    Common::TraceExceptionOf([&] {
        std::vector<uint8_t> session, certificate, key, beneath;
        {
            const std::lock_guard lock(mutex_);
            ERR_clear_error();
            session = EncodeDer(i2d_SSL_SESSION, SSL_get0_session(ssl_.get()));
        }
        if (session.empty()) throw RaiseSslError(Error(Messages::SslSessionNotSerialized));
        if (settings_.Certificate) {
            certificate = settings_.Certificate->GetCertificate(CertificateFormat::Der);
            if (settings_.Certificate->HasPrivateKey())
                key = settings_.Certificate->GetPrivateKey().GetBlob();
        }
        if (key.empty()) Trace("Unable to get privatekey data");
        socket_->Serialize(beneath, descriptor);

        state = {1, 0, 0, 0, 0, static_cast<uint8_t>(settings_.Policy), 1};
        Append(state, {AsBytes(settings_.Ciphers)});
        for (const auto& part : {session, certificate, key}) AppendWithLength(state, part);
        Append(state, {beneath});
        state.push_back(2);
        const Common::String& location = settings_.CertificateLocation;
        AppendWithLength(state, {reinterpret_cast<const uint8_t*>(location.data()),
                                 location.size() * sizeof(char16_t)});
    });
}

}  // namespace

std::shared_ptr<SSLClient> CreateSSLClient(const SSLClientSettings& settings,
                                           std::shared_ptr<StreamSocket> socket) {
    return std::make_shared<SSLClientImpl>(settings, std::move(socket));
}

}  // namespace Network
