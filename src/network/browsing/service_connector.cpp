#include "network/browsing/service_connector.h"

#include <algorithm>
#include <bit>

#include "core/common/tracing.h"
#include "network/browsing/messages.h"
#include "network/sockets/connected_socket.h"
#include "network/tls/ssl_client.h"

namespace Network {
namespace {

enum FrameType : uint16_t {
    ConnectFrame = 0,       // the services and the first token
    AuthenticateFrame = 1,  // a further token
    TlsFrame = 2,           // u8: whether the client insists
    OptionsFrame = 4        // u16: the sender's policy
};

// Of a computer, and at the same time the methods of log-on that it offers.
enum ServerFlags : uint32_t {
    HasTls = 4,
    LocalMethods = 8 | 16,  // for callers on the same machine who give no credentials
    SystemMethod = 16,
    HasOptions = 32,
    HasPipe = 64
};

constexpr uint32_t kPipeGreeting = 2;

void Trace(const char* text) { Common::TraceTextMessage(1, 3, 0, text); }

// Which certificates pass, where they are checked. No authority is known here: the chain has to end
// with one that signs itself, and the policy to trust such. The host's name has to stand in the
// agent's own and counts in no other; this machine's agent may have any.
class PolicyBasedCallback final : public CheckCertificateCallback {
public:
    PolicyBasedCallback(bool trusts_self_signed, bool is_here, Common::String host,
                        uint16_t service, std::shared_ptr<CheckCertificateCallback> checker)
        : trusts_self_signed_(trusts_self_signed),
          is_here_(is_here),
          host_(std::move(host)),
          service_(service),
          checker_(std::move(checker)) {}

    bool Check(const CertificateObject& certificate, CertificateCheckInfo& info) override {
        info.HostName = host_;
        info.Value = service_;
        const bool is_self_signed = info.Error == X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT ||
                                    info.Error == X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN;
        if (is_self_signed && trusts_self_signed_) info.Status = info.Verified;
        if (info.Status == info.Verified && info.Depth == 0 && !is_here_)
            CheckCertificateAgainstHostname().Check(certificate, info);
        return AskChecker(certificate, info);
    }

    bool CheckEveryCertificate() const override { return true; }

private:
    bool AskChecker(const CertificateObject& certificate, CertificateCheckInfo& info) const {
        const bool is_verified = info.Status == info.Verified;
        if (!checker_) return is_verified;
        return (is_verified && !checker_->CheckEveryCertificate()) ||
               checker_->Check(certificate, info);
    }

    const bool trusts_self_signed_, is_here_;
    const Common::String host_;
    const uint16_t service_;
    const std::shared_ptr<CheckCertificateCallback> checker_;
};

}  // namespace

ServiceConnector::ServiceConnector(const ComputerEntry& entry, Common::String host_name,
                                   const AgentAddress& address, std::vector<Service> services,
                                   bool has_local_service, ClientAuthProvider* provider,
                                   std::shared_ptr<CheckCertificateCallback> checker)
    : entry_(entry),
      host_name_(std::move(host_name)),
      address_(address.Address),
      services_(std::move(services)),
      has_local_service_(has_local_service),
      provider_(provider),
      checker_(std::move(checker)),
      server_flags_(address.ServerFlags),
      server_(entry.Config.EncryptionOptions.Server),
      may_use_pipe_(!entry.Config.PipeName.empty()) {
    const std::lock_guard lock(entry.Mutex);
    user_ = entry.UserName;
    password_ = entry.Password;
}

std::shared_ptr<StreamSocket> ServiceConnector::Connect(bool probe) {
    for (;;) {
        methods_ = provider_ ? server_flags_ & provider_->GetMethods() : server_flags_;
        if (!may_use_pipe_ || !user_.empty() || !address_.IsLoopback()) methods_ &= ~HasPipe;
        const std::shared_ptr<StreamSocket> transport = OpenTransport();
        Connection connection(transport);
        plain_ = nullptr;
        NegotiateTls(connection);

        // The server can't take its end of a pipe out of the encryption again.
        if (plain_ && transport->GetType() == PipeSocketType) {
            may_use_pipe_ = false;
            continue;
        }
        LogOn(connection, probe);
        transport->SetTimeouts({}, {});
        return plain_ ? plain_ : connection.DetachSocket();
    }
}

std::shared_ptr<StreamSocket> ServiceConnector::OpenTransport() {
    const auto timeout = entry_.Config.ConnectionTimeout;
    if (methods_ & HasPipe) {
        methods_ = HasPipe;
        return ConnectToNamedPipe(entry_.Config.PipeName, kPipeGreeting, timeout);
    }
    try {
        return ConnectTcp(address_, timeout);
    } catch (const Common::Error& reason) {
        throw Common::Error(Messages::CannotEstablishConnection).AddReason(reason);
    }
}

// Whether TLS follows. Throws when one side demands what the other doesn't do.
bool ServiceConnector::AgreeOnTls(Connection& connection) {
    const EncryptionPolicy& client = entry_.Config.EncryptionOptions.Client;
    // Who has to know the server's certificate logs on over TLS or not at all, whatever the server
    // says of itself; the data may go on without it.
    const bool requires_certificate = client.CertificateAuthentication == Demand::Required;
    const bool has_tls = server_flags_ & HasTls, has_options = server_flags_ & HasOptions;
    if (!has_tls && (client.Encryption == Demand::Required || requires_certificate)) {
        Common::TraceError(4, Common::Error(Messages::ServerLacksEncryption));
        throw Common::Error(Messages::ClientRequiresEncryption);
    }
    const bool wants_none = client.Encryption == Demand::Disabled && !requires_certificate;
    if (wants_none && !(has_tls && has_options)) return false;
    if (!has_options) return true;

    if (const auto policy = AskForServerPolicy(connection)) server_ = *policy;
    const auto compare = [](Demand own, Demand other, const Common::RaisedText& client_lacks,
                            const Common::RaisedText& server_lacks) {
        if (own == Demand::Disabled && other == Demand::Required) throw Common::Error(client_lacks);
        if (own == Demand::Required && other == Demand::Disabled) throw Common::Error(server_lacks);
    };
    compare(client.Encryption, server_.Encryption, Messages::ClientLacksEncryption,
            Messages::ServerLacksEncryption);
    compare(client.CertificateAuthentication, server_.CertificateAuthentication,
            Messages::ClientLacksCertificates, Messages::ServerLacksCertificates);
    // Where both say no, TLS still guards the log-on; where the server leaves it open, the client's
    // no counts.
    return !wants_none || server_.Encryption != Demand::Enabled;
}

void ServiceConnector::NegotiateTls(Connection& connection) {
    if (!AgreeOnTls(connection)) return Trace("Connect to server without encryption");

    const EncryptionPolicy& client = entry_.Config.EncryptionOptions.Client;
    const bool requires_encryption = client.Encryption == Demand::Required;
    const bool requires_certificate = client.CertificateAuthentication == Demand::Required;
    const bool has_options = server_flags_ & HasOptions;
    Trace("Query server for ssl options");
    const uint8_t insists = requires_certificate || (!has_options && requires_encryption);
    const auto answer = AskPeer(connection, TlsFrame, {&insists, 1});
    if (!answer || answer->size() != 2) {
        if (requires_encryption || requires_certificate)
            throw Common::Error(Messages::ClientRequiresEncryption);
        return;
    }
    Trace(answer->front() ? "Server requires encryption" : "Server supports encryption");
    const bool can_encrypt = answer->back();
    if (!can_encrypt) {
        Trace("Server can't start encryption");
        if (requires_certificate) throw Common::Error(Messages::NoServerCertificate);
        if (!has_options && requires_encryption)
            throw Common::Error(Messages::ServerLacksEncryption);
    }

    const uint16_t service = services_.size() == 1 ? services_.front().Id : 0xFFFF;
    SSLClientSettings settings;
    settings.Ciphers = CipherPolicy::Anonymous;
    settings.PreferAes256 = entry_.Config.EncryptionOptions.PreferAes256;
    settings.Callback = std::make_shared<PolicyBasedCallback>(
        client.TrustSelfSigned, address_.IsLoopback(), host_name_, service, checker_);
    if (requires_certificate ||
        (client.CertificateAuthentication == Demand::Enabled && can_encrypt)) {
        settings.Policy = CertificatePolicy::ServerOnly;
        settings.Ciphers = requires_certificate ? CipherPolicy::Certified : CipherPolicy::Any;
    }
    const bool encrypts_data =
        (!has_options || server_.Encryption != Demand::Disabled) &&
        (requires_encryption || (client.Encryption == Demand::Enabled && can_encrypt));

    Trace("Start SSL");
    const auto socket = connection.DetachSocket();
    if (!encrypts_data) plain_ = socket;
    connection.ResetSocket(CreateSSLClient(settings, socket));
}

std::optional<EncryptionPolicy> ServiceConnector::AskForServerPolicy(Connection& connection) const {
    const uint16_t flags = EncodeEncryptionFlags(entry_.Config.EncryptionOptions.Client);
    const auto answer = AskPeer(connection, OptionsFrame, AsBytes(flags));
    if (!answer || answer->size() != 2) return std::nullopt;
    EncryptionPolicy policy = server_;
    DecodeEncryptionFlags(ReadU16(*answer, 0), policy);
    return policy;
}

void ServiceConnector::LogOn(Connection& connection, bool probe) {
    // Services from 0x8000 on are open to everybody.
    const bool needs_user =
        std::ranges::any_of(services_, [](Service service) { return service.Id < 0x8000; });
    if (!provider_ || !needs_user) {
        const auto answer = RequestServices(connection, probe, 0, {});
        if (!answer || !answer->IsAcceptance()) throw Common::Error(Messages::AuthenticationFailed);
        return;
    }

    const bool has_credentials = !user_.empty() || !password_.empty();
    if (has_local_service_ && (has_credentials || !IsLocalAddress({address_})))
        methods_ &= ~LocalMethods;
    uint32_t method = std::bit_floor(methods_);
    const Common::String target = GetAuthenticationTarget(entry_.Config.AgentName, entry_.Name);
    std::vector<uint8_t> token;
    std::unique_ptr<ClientAuthHandler> handler;
    const auto begin = [&] {
        handler = provider_->CreateHandler(method, target, user_, password_);
        return handler ? handler->Step({}, token) : ClientAuthHandler::Failed;
    };
    auto status = begin();
    if (status == ClientAuthHandler::Failed && method == SystemMethod && !user_.empty() &&
        !password_.empty()) {
        method = 0;
        status = begin();
    }

    Answer answer;
    if (status != ClientAuthHandler::Failed) {
        auto first = RequestServices(connection, probe, method, token);
        if (!first) throw Common::Error(Messages::ConnectionRefused);
        answer = std::move(*first);
        if (answer.Result != Answer::Rejected && status == ClientAuthHandler::Continue)
            status = handler->Step(answer.Token, token);
    }
    while (status != ClientAuthHandler::Failed && answer.Result == Answer::Continue) {
        std::vector<uint8_t> body;
        Append(body, {AsBytes(static_cast<uint16_t>(token.size())), token});
        answer = Ask(connection, AuthenticateFrame, body).value_or(Answer());
        if (answer.Result != Answer::Rejected) status = handler->Step(answer.Token, token);
    }

    if (answer.Result == Answer::NotStarted) throw Common::Error(Messages::ServiceNotStarted);
    if (status != ClientAuthHandler::Complete || !answer.IsAcceptance())
        throw Common::Error(Messages::AuthenticationFailed);
}

std::optional<ServiceConnector::Answer> ServiceConnector::RequestServices(Connection& connection,
                                                                          bool probe,
                                                                          uint32_t method,
                                                                          ConstBytes token) const {
    const ConstBytes services(reinterpret_cast<const uint8_t*>(services_.data()),
                              services_.size() * sizeof(Service));
    const uint16_t numbers[] = {static_cast<uint16_t>(services.size()),
                                static_cast<uint16_t>(method), static_cast<uint16_t>(token.size())};
    std::vector<uint8_t> body{probe};
    Append(body, {AsBytes(numbers), services, token});
    return Ask(connection, ConnectFrame, body);
}

std::optional<ServiceConnector::Answer> ServiceConnector::Ask(Connection& connection, uint16_t type,
                                                              ConstBytes body) {
    constexpr size_t kHeaderSize = 3;
    const auto reply = AskPeer(connection, type, body);
    if (!reply || reply->size() < kHeaderSize || reply->size() != kHeaderSize + ReadU16(*reply, 1))
        return std::nullopt;
    const uint8_t result = reply->front();
    if (result == Answer::NotStarted) Trace("Protocol unavailable");
    return Answer{result <= Answer::NotStarted ? Answer::Verdict(result) : Answer::Rejected,
                  {reply->begin() + kHeaderSize, reply->end()}};
}

}  // namespace Network
