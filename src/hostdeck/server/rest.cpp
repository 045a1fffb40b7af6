#include "hostdeck/server/rest.h"

#include <algorithm>
#include <atomic>

#include "core/common/exception.h"
#include "core/common/tracing.h"
#include "core/uri/uri_escaping.h"
#include "hostdeck/json.h"
#include "hostdeck/server/console.h"
#include "hostdeck/server/messages.h"
#include "hostdeck/settings.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::Format;

namespace {

uint64_t GetNextNumber() {
    static std::atomic<uint64_t> next = 0;
    return next++;
}

struct Reason {
    const char* name;
    int32_t code;
};

// What the server's reasons are to a panel.
constexpr Reason kReasons[] = {
    {"spaceQuotaReached", kSpaceQuotaReached},
    {"resourceQuotaReached", kResourceQuotaReached},
    {"assistantNotApplicableAlreadyApplied", kSuccess},
    {"assistantCantApplyPlanToResources", kInvalidParams},
    {"TenantDisabled", kAccountDisabled},
    {"TenantDifferes", kInternalError},
};

}  // namespace

RestContent MakeJsonContent(const Json::Value& value) {
    return {"application/json", value.isNull() ? "" : WriteJson(value)};
}

RestContent MakeFormContent(const std::map<std::string, std::string>& fields) {
    std::string text;
    for (const auto& [name, value] : fields) {
        if (!text.empty()) text += '&';
        text += name + '=' + Common::Utf8FromUtf16(Common::EscapeUri(Common::Utf16FromUtf8(value)));
    }
    return {"application/x-www-form-urlencoded", text};
}

// ---- RestResponse

RestResponse::RestResponse(uint64_t number, const std::string& path,
                           const Http::HttpResponse& response)
    : number_(number), response_(response) {
    try {
        result_ = ParseResult(path);
    } catch (...) {
        throw Error(Messages::CannotParseResponse).AddReason(Common::ConvertAnyExceptionToError());
    }
}

HostdeckError RestResponse::ParseResult(const std::string& path) {
    HostdeckError result;
    if (!response_.body.empty() && !ParseJson(response_.body, json_)) {
        result = {kInternalError,
                  Format(Messages::ResponseIsNoJson, number_, path, GetShownBody())};
    } else if (GetStatus() >= 200 && GetStatus() < 300) {
        Common::TraceTextAtLevel1(u"RestResponse::ParseResult: number of request {0}. SUCCESS",
                                  number_);
        return result;
    } else {
        result = ParseRefusal();
        if (result.Message.empty())
            result.Message = Format(Messages::HttpStatus, GetStatus(), GetShownBody());
    }
    result.Message = HideSecretsInUris(result.Message, std::string::npos);
    Common::TraceErrorAtLevel4(Error(Messages::RequestRefused, result.Message));
    result.StatusCode = GetStatus();
    result.Data = json_;
    return result.IsOk() ? HostdeckError() : result;
}

HostdeckError RestResponse::ParseRefusal() const {
    const std::string reason = GetString("reason");
    const std::string cause = GetString("cause");
    if (!reason.empty()) {
        const auto known = std::ranges::find(kReasons, reason, &Reason::name);
        if (known != std::end(kReasons)) return {known->code, cause};
        return {kInternalError, Format(Messages::HttpError, GetStatus(), GetShownBody())};
    }
    if (GetStatus() == 400) return {kInvalidRequest, GetShownBody()};
    if (GetStatus() != 403)
        return {kInternalError, Format(Messages::HttpStatus, GetStatus(), GetShownBody())};

    if (!HasMember(json_, "error")) return {kInternalError, Format(Messages::ErrorFieldMissing)};
    const Json::Value& error = GetMember(json_, "error");
    if (error.isString()) return {kInternalError, error.asString()};
    if (!HasMember(error, "code")) return {kInternalError, Format(Messages::CodeFieldMissing)};
    const int32_t code = GetMember(error, "code").asInt();
    return {code == 1002   ? kRefused
            : code == 1018 ? kAccountDisabled
                           : kInternalError,
            ToText(GetMember(error, "message"))};
}

// The body, as far as others may see it.
std::string RestResponse::GetShownBody() const {
    if (json_.isNull())
        return response_.body.empty() ? "" : std::to_string(response_.body.size()) + " bytes";
    const Json::Value shown = HideSecrets(json_);
    return shown == json_ ? response_.body : WriteJson(shown);
}

bool RestResponse::MayHaveBegun() const {
    const uint32_t status = result_.StatusCode;
    const bool is_of_gateway = status == 502 || status == 504;  // which got no answer either
    const bool is_garbled = GetStatus() / 100 == 2 && !IsSuccess();
    return is_of_gateway || is_garbled || result_.Error;
}

bool RestResponse::IsRefusedFor(const char* reason) const {
    return GetStatus() == 400 && GetMember(json_, "reason") == Json::Value(reason);
}

bool RestResponse::IsNoRightsToModifyPlan() const {
    return GetStatus() == 400 &&
           GetString("cause").find("has no rights to modify the plan") != std::string::npos;
}

bool RestResponse::IsMissing() const {
    const bool is_empty = GetStatus() == 404 && response_.body.empty();
    return is_empty || (result_.StatusCode == 404 && result_.Data.isObject());
}

std::string RestResponse::GetHeader(const std::string& name) const {
    const auto found = std::ranges::find_if(response_.headers, [&](const auto& header) {
        return strcasecmp(header.first.c_str(), name.c_str()) == 0;
    });
    return found == response_.headers.end() ? std::string() : found->second;
}

std::string RestResponse::GetString(const char* name) const {
    return ToText(GetMember(json_, name));
}

const Json::Value& RestResponse::operator[](const char* name) const {
    if (!HasMember(json_, name)) throw Error(Messages::KeyMissing, name, number_);
    return GetMember(json_, name);
}

// ---- RestRequest

RestRequest::RestRequest(TransportItem& item, HttpMethod method, const std::string& path,
                         const RestContent& content)
    : number_(GetNextNumber()), item_(item), method_(method) {
    request_.path = item.GetBasePath() + path;
    request_.body = content.body;
    if (!content.type.empty()) SetHeader("Content-Type", content.type);
    SetHeader("User-Agent", std::string("Quorvan-hostdeck-agent/") + kAgentVersion);
}

RestResponse RestRequest::QueryFreeActions() {
    Common::TraceTextAtLevel1(
        u"RestRequest::QueryFreeActions: try query to resource={0}. Number request = {1}",
        request_.path, number_);
    Http::HttpResponse response;
    try {
        response = item_.Send(method_, request_);
    } catch (const RestApi::Error& error) {
        const std::string body = WriteStyledJson(HideSecrets(error.body));
        Common::TraceErrorAtLevel4(Error(Messages::RestApiError, request_.path, number_, body));
        HostdeckError result(kInternalError,
                             Format(Messages::RestApiException, request_.path, body));
        result.StatusCode = error.status;
        result.Data = error.body;
        return RestResponse(result);
    } catch (const Error& error) {
        HostdeckError result(kInternalError,
                             Format(Messages::RestCommonError, request_.path, error.GetMessage()));
        result.Error = Error(Messages::CannotSendRequest, request_.path, number_).AddReason(error);
        Common::TraceErrorAtLevel4(result.Error);
        return RestResponse(result);
    }
    return RestResponse(number_, request_.path, response);
}

RestResponse RestRequest::Query() {
    for (int tries = 2;; --tries) {
        if (const HostdeckError refusal = item_.PreQuery(request_); refusal.HasError())
            return RestResponse(refusal);
        RestResponse response = QueryFreeActions();
        if (!response.IsUnauthorized()) return response;
        if (!item_.Authorization()) {
            Common::TraceErrorAtLevel4(Error(Messages::RestAuthError, request_.path, number_));
            return response;
        }
        if (tries == 1) return response;
    }
}

RestResponse RestRequest::QueryWithRetry() {
    RestResponse response = Query();
    return response.IsRetryable() && item_.Wait(10) ? Query() : response;
}

}  // namespace VizOdiziv::Hostdeck
