#pragma once

#include <map>

#include "agent/http.h"
#include "hostdeck/json_rpc_error.h"

// Calls of the management server's REST API. The agent makes the connections (agent/http.h): proxy,
// certificates and time-outs are its business.
namespace VizOdiziv::Hostdeck {

class TransportItem;

enum class HttpMethod { Get, Post, Put };

// The body of a request.
struct RestContent {
    std::string type;  // "Content-Type"; empty without a body
    std::string body;
};
RestContent MakeJsonContent(const Json::Value& value);  // null has no text
RestContent MakeFormContent(const std::map<std::string, std::string>& fields);

// An answer, or the failure to get one.
class RestResponse {
public:
    explicit RestResponse(const HostdeckError& result) : result_(result) {}

    // Throws CannotParseResponse for a body whose members are not of the types that they must have.
    RestResponse(uint64_t number, const std::string& path, const Http::HttpResponse& response);

    const HostdeckError& GetResult() const { return result_; }
    bool IsSuccess() const { return result_.IsOk(); }
    bool IsRetryable() const { return bool(result_.Error.FindByCode(Http::kTryAgain)); }

    // Whether the server may have done, or still do, what it gave no clear answer to.
    bool MayHaveBegun() const;

    uint32_t GetStatus() const { return response_.status; }
    bool IsUnauthorized() const { return GetStatus() == 401; }
    bool IsAccessDenied() const { return IsRefusedFor("accessDenied"); }
    bool IsPasswordRequired() const { return IsRefusedFor("passwordRequired"); }
    bool IsNoRightsToModifyPlan() const;

    // Whether the server knows no such thing. A proxy says so, too, while the server restarts, but
    // with a text, which a thrown RestApi::Error may have lost.
    bool IsMissing() const;

    std::string GetHeader(const std::string& name) const;  // whatever the case; "" without it

    // The body, and its members. GetString gives "" for a missing one; operator[] throws.
    const Json::Value& GetJson() const { return json_; }
    std::string GetString(const char* name) const;
    const Json::Value& operator[](const char* name) const;

private:
    HostdeckError ParseResult(const std::string& path);
    HostdeckError ParseRefusal() const;
    std::string GetShownBody() const;
    bool IsRefusedFor(const char* reason) const;

    uint64_t number_ = 0;
    Http::HttpResponse response_;
    Json::Value json_;
    HostdeckError result_;
};

// A request to one of the server's consoles. Its path has no "/" at its start.
class RestRequest {
public:
    RestRequest(TransportItem& item, HttpMethod method, const std::string& path,
                const RestContent& content = {});

    void SetHeader(const std::string& name, const std::string& value) {
        request_.headers[name] = value;
    }

    // Sends it once, whatever comes back. Failures are results, except exceptions of other types.
    RestResponse QueryFreeActions();

    // Logs in and sends it again when the server asks for that.
    RestResponse Query();

    // The same, and once more 10 seconds after a failure that another try may mend, unless the
    // add-on stops.
    RestResponse QueryWithRetry();

private:
    const uint64_t number_;  // tells requests apart in traces
    TransportItem& item_;
    const HttpMethod method_;
    Http::HttpRequest request_;
};

}  // namespace VizOdiziv::Hostdeck
