#include "hostdeck/server/console.h"

#include "core/common/tracing.h"
#include "hostdeck/json.h"
#include "hostdeck/messages.h"
#include "hostdeck/server/messages.h"

namespace VizOdiziv::Hostdeck {

using Common::Error;
using Common::TraceTextAtLevel1;

namespace {

std::string GetShownHeaders(const std::map<std::string, std::string>& headers) {
    std::string text;
    for (const auto& [name, value] : headers) {
        text += name + ':' + (IsSecretName(name) ? Common::kHidden : value);
        if (!text.ends_with('\n')) text += '\n';
    }
    return text;
}

// The requests of the identity provider carry nothing but secrets. Of what is no JSON, only the
// length may be seen.
std::string GetShownBody(const std::string& path, const std::string& body) {
    if (path.find("api/2/idp/") != path.npos) return Common::kHidden;
    Json::Value json;
    if (body.empty()) return {};
    return ParseJson(body, json) ? WriteJson(HideSecrets(json))
                                 : std::to_string(body.size()) + " bytes";
}

}  // namespace

bool TransportItem::Authorization() {
    try {
        return authorize_();
    } catch (const Error& error) {
        Common::TraceErrorAtLevel4(Error(Messages::FailedAuthorization).AddReason(error));
        return false;
    }
}

void TransportItem::SetToken(const std::string& token) {
    const std::lock_guard lock(mutex_);
    token_ = token;
}

HostdeckError TransportItem::PreQuery(Http::HttpRequest& request) {
    if (!transport_) {
        Common::TraceErrorAtLevel4(Error(Messages::TransportNotInitialized));
        return {kInternalError, Common::Format(Messages::ItemNotInitialized)};
    }
    if (!Wait(0)) return {kInternalError, Common::Format(Messages::AddonExits)};
    const std::lock_guard lock(mutex_);
    if (!token_.empty()) request.headers["Authorization"] = "Bearer " + token_;
    return {};
}

Http::HttpResponse TransportItem::Send(HttpMethod method, const Http::HttpRequest& request) {
    if (!transport_) throw Error(Messages::TransportNotInitialized);
    struct {
        const char16_t* name;
        Http::HttpResponse (Http::Transport::*send)(const Http::HttpRequest&);
    } const methods[] = {{u"GET", &Http::Transport::Get},
                         {u"POST", &Http::Transport::Post},
                         {u"PUT", &Http::Transport::Put}};
    const auto& [name, send] = methods[int(method)];

    TraceTextAtLevel1(u"HttpRequest: '{0}' begin", request.path);
    TraceTextAtLevel1(u"Method: '{0}'", name);
    TraceTextAtLevel1(u"Headers: {0}", GetShownHeaders(request.headers));
    TraceTextAtLevel1(u"Data: {0}", GetShownBody(request.path, request.body));
    TraceTextAtLevel1(u"HttpRequest: '{0}' end", request.path);

    const Http::HttpResponse response = (*transport_.*send)(request);

    TraceTextAtLevel1(u"HttpResponse: '{0}' begin", response.status);
    TraceTextAtLevel1(u"Headers: {0}", GetShownHeaders(response.headers));
    TraceTextAtLevel1(u"Data: {0}", GetShownBody(request.path, response.body));
    TraceTextAtLevel1(u"HttpResponse: '{0}' end", response.status);
    return response;
}

}  // namespace VizOdiziv::Hostdeck
