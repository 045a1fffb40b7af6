#include "agent/mundrel_client.h"
#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "core/text/base64.h"
#include "core/text/format.h"
#include "hostdeck/json.h"
#include "hostdeck/server/management_server.h"
#include "hostdeck/server/messages.h"
#include "hostdeck/settings.h"

// Where the management server is, and how the add-on logs in to its consoles.
namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::TraceErrorAtLevel4;
using Common::TraceTextAtLevel1;
using Common::TraceTextAtLevel2;
using namespace std::chrono_literals;

namespace {

// By the token of the console itself, which the add-on's own credentials buy.
HostdeckError RequestAccessToken(TransportItem& console, const std::string& client_id,
                                 const std::string& client_secret, std::string& token) {
    RestRequest request(console, HttpMethod::Post, "api/2/idp/token",
                        MakeFormContent({{"grant_type", "client_credentials"}}));
    const std::string credentials = client_id + ':' + client_secret;
    const auto* bytes = reinterpret_cast<const uint8_t*>(credentials.data());
    request.SetHeader("Authorization",
                      "Basic " + Common::Base64EncodeNarrow({bytes, credentials.size()}));
    const RestResponse response = request.QueryFreeActions();
    if (!response.IsSuccess()) return response.GetResult();
    token = ToText(response["access_token"]);
    return token.empty() ? HostdeckError(kInternalError, Common::Format(Messages::AccessTokenEmpty))
                         : HostdeckError();
}

}  // namespace

bool TransportLayer::Init() {
    try {
        const Http::HttpEndpoint server = GetAccountServer();
        auto& factory = Common::GetComponentByType<Http::TransportFactory>(
            components_, Http::kTransportFactoryId);
        management_console_.Connect(factory.CreateTransport(server, {}, {}));
        backup_console_.Connect(factory.CreateTransport(server, {}, {}));
        return true;
    } catch (const Error& error) {
        TraceErrorAtLevel4(Error(Messages::CannotInitializeTransport).AddReason(error));
        return false;
    }
}

Http::HttpEndpoint TransportLayer::GetAccountServer() {
    auto configuration = GetAgentConfiguration(components_);
    const std::string uplink = configuration.Uplink().Address().Address();
    if (uplink.empty()) throw Error(Messages::UplinkAddressEmpty);
    auto server = configuration.RegistrationServer();
    const std::string address = server.Address();
    TraceTextAtLevel2(u"Hostdeck: addressServer='{0}' upLinkAddress='{1}'", address, uplink);
    if (address.find("https") == address.npos) throw Error(Messages::ServerAddressWrong);
    return {address, server.Port()};
}

bool TransportLayer::Authorization() {
    const std::lock_guard lock(authorization_mutex_);
    if (authorized_ && Clock::now() - *authorized_ < 120s) {
        TraceTextAtLevel1(
            u"Hostdeck: TransportLayer::Authorization: authorization is not required.");
        return true;
    }
    authorized_.reset();
    TraceTextAtLevel2(
        u"Hostdeck: TransportLayer::Authorization: trying to log in to backup console");
    auto& factory = Common::GetComponentByType<MundrelClient::ClientFactory>(
        components_, MundrelClient::kClientFactoryId);
    backup_console_.SetToken(factory.CreateClient({})->GetToken(""));
    authorized_ = Clock::now();
    return true;
}

bool TransportLayer::LoginToManagementConsole() {
    std::string token;
    const HostdeckError result =
        RequestAccessToken(management_console_, LoadClientIDHostdeck(components_),
                           LoadSecretIDHostdeck(components_), token);
    if (result.IsOk()) management_console_.SetToken(token);
    return result.IsOk();
}

}  // namespace VizOdiziv::Hostdeck
