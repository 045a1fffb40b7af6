#include "agent/mundrel_client.h"
#include "core/common/find_component.h"
#include "core/common/tracing.h"
#include "core/uri/uri_escaping.h"
#include "hostdeck/json.h"
#include "hostdeck/server/management_server.h"
#include "hostdeck/server/messages.h"

// The users and groups of the management console, whose requests are never repeated.
namespace VizOdiziv::Hostdeck {

using Common::Format;

namespace {

HostdeckError Traced(const HostdeckError& result) {
    Common::TraceErrorAtLevel4(Common::Error(Messages::RequestRefused, result.Message));
    return result;
}

Json::Value MakeCloudUserJson(const CloudUserInfo& user) {
    Json::Value json(Json::objectValue);
    const auto add_number = [&](const char* name, int32_t value) {
        if (value != CloudUserInfo::kNotGiven) json[name] = value;
    };
    const auto add_text = [&](const char* name, const std::string& value) {
        if (!value.empty()) json[name] = value;
    };
    add_number("notifications_backup", user.NotificationsBackup);
    add_number("notifications_management", user.NotificationsManagement);
    add_number("privileged", user.Privileged);
    add_text("email", user.Email);
    add_text("login", user.Login);
    add_text("firstname", user.FirstName);
    add_text("lastname", user.LastName);
    add_text("uuid", user.Uuid);
    return json;
}

}  // namespace

std::string TransportLayer::GetAccountUserId() {
    auto& factory = Common::GetComponentByType<MundrelClient::ClientFactory>(
        components_, MundrelClient::kClientFactoryId);
    return factory.CreateClient({})->GetAccount().user_id;
}

RestResponse TransportLayer::GetUser(const std::string& id) {
    return RestRequest(management_console_, HttpMethod::Get, "api/1/users/" + id).Query();
}

HostdeckError TransportLayer::GetCloudUserUuid(std::string& uuid) {
    const RestResponse user = GetUser(GetAccountUserId());
    if (!user.IsSuccess()) return {kAccountNotReadable, Format(Messages::CannotGetUserUuid)};
    uuid = ToText(user["uuid"]);
    return {};
}

HostdeckError TransportLayer::GetCloudGroupInfo(std::string& usage, std::string& privileges) {
    const RestResponse user = GetUser(GetAccountUserId());
    if (user.GetResult().Code == kAccountDisabled)
        return {kAccountDisabled, Format(Messages::AccountDisabled)};
    const HostdeckError failure(kAccountNotReadable, Format(Messages::CannotGetGroupInfo));
    if (!user.IsSuccess()) return failure;

    const std::string path = "api/1/groups/" + std::to_string(user["group"].asInt());
    const RestResponse group = RestRequest(management_console_, HttpMethod::Get, path).Query();
    if (!group.IsSuccess()) return failure;
    usage = WriteStyledJson(GetMember(group.GetJson(), "usage"));
    privileges = WriteStyledJson(GetMember(group.GetJson(), "privileges"));
    return {};
}

HostdeckError TransportLayer::GetCloudUserInfo(CloudUserInfo& info) {
    std::string uuid;
    if (const HostdeckError result = GetCloudUserUuid(uuid); result.HasError())
        return Traced(result);
    const RestResponse user = GetUser(uuid);
    if (user.IsSuccess()) info = ParseCloudUserInfo(user.GetJson());
    return user.GetResult();
}

HostdeckError TransportLayer::SetCloudUserInfo(const CloudUserInfo& info) {
    std::string uuid;
    if (const HostdeckError result = GetCloudUserUuid(uuid); result.HasError())
        return Traced(result);
    const RestResponse user = GetUser(uuid);
    if (!user.IsSuccess()) return Traced(user.GetResult());

    const int32_t version = user["version"].asInt();
    Json::Value body = MakeCloudUserJson(info);
    body["version"] = version;
    return RestRequest(management_console_, HttpMethod::Put,
                       "api/1/users/" + uuid + "?version=" + std::to_string(version),
                       MakeJsonContent(body))
        .Query()
        .GetResult();
}

HostdeckError TransportLayer::GetBackupConsoleSsoUrl(std::string& url) {
    std::string uuid;
    if (const HostdeckError result = GetCloudUserUuid(uuid); result.HasError())
        return Traced(result);
    const HostdeckError failure(kAccountNotReadable, Format(Messages::CannotGetSsoUrl));
    const RestResponse user = GetUser(uuid);
    if (!user.IsSuccess()) return failure;

    Json::Value body;
    body["login"] = user.GetString("login");
    body["purpose"] = "user_login";
    const RestResponse token =
        RestRequest(management_console_, HttpMethod::Post, "api/2/idp/ott", MakeJsonContent(body))
            .Query();
    if (!token.IsSuccess()) return failure;

    const std::string server = GetAccountServer().host;
    const Common::String ott = Common::EscapeUri(Common::Utf16FromUtf8(token.GetString("ott")));
    url = server + "/api/2/idp/external-login#ott=" + Common::Utf8FromUtf16(ott) +
          "&targetURI=" + server + "/bc";
    return {};
}

}  // namespace VizOdiziv::Hostdeck
