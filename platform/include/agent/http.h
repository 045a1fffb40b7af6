#pragma once

#include <json/value.h>

#include <map>
#include <memory>
#include <string>

#include "core/text/utf16.h"

// The agent's way to speak HTTP. Texts are UTF-8.
namespace Http {

constexpr uint32_t kTransportFactoryId = 583;
constexpr uint32_t kTryAgain = 0x02BF0001;  // an error

struct HttpEndpoint {
    std::string host;  // a URL: "https://server"
    uint32_t port;
};

struct HttpRequest {
    std::string path;
    std::map<std::string, std::string> headers;
    std::string body;
};

struct HttpResponse {
    std::map<std::string, std::string> headers;  // named as the server did
    std::string body;
    uint32_t status = 0;
};

// Connects with the first request, and checks the server's certificate. Any thread may use it. An
// answer of any status is a response; without one a Common::Error is thrown. kTryAgain in its chain
// means that another try may help.
class Transport {
public:
    virtual ~Transport() = default;
    virtual HttpResponse Get(const HttpRequest& request) = 0;
    virtual HttpResponse Post(const HttpRequest& request) = 0;
    virtual HttpResponse Put(const HttpRequest& request) = 0;

    // Ends the requests that wait for an answer, within a second or two, and all later ones.
    virtual void Stop() = 0;
};

class TransportFactory {
public:
    virtual ~TransportFactory() = default;
    virtual std::unique_ptr<Transport> CreateTransport(const HttpEndpoint& endpoint,
                                                       const Common::String& user_name,
                                                       const Common::String& password) = 0;
};

}  // namespace Http

namespace RestApi {

// A transport may throw this for a status that is an error.
struct Error {
    uint32_t status;
    Json::Value body;
};

}  // namespace RestApi
