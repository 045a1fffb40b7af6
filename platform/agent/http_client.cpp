/*
 * Sends HTTPS requests through libcurl and turns its failures into errors that tell whether
 * another try may help. The component makes a CurlTransport for each endpoint and user. Get, Post
 * and Put all go through Send, which reads the settings, fills a fresh handle, runs the transfer
 * and gathers the answer by callbacks. Requests of one transport share its stop flag, which the
 * progress callback looks at while a transfer runs.
 */
#include "http_client.h"

#include <curl/curl.h>

#include <atomic>

#include "agent/http.h"
#include "core/common/dynamic_caster.h"
#include "core/common/error.h"
#include "json_file.h"

namespace Http {
namespace {

// For failures that a caller shouldn't try again, as opposed to kTryAgain.
constexpr uint32_t kFailed = 1;

// Whether another try may help. One that changes something must not arrive twice; but after a
// time-out the transport doesn't look at that.
bool MayTryAgain(CURLcode failure, const std::string& method) {
    // In the second group the server may already have acted on the request: a POST that ends in
    // CURLE_RECV_ERROR gives false, a GET true. A stopped request ends in
    // CURLE_ABORTED_BY_CALLBACK and so falls to the default: no other try.
    switch (failure) {
        case CURLE_COULDNT_RESOLVE_HOST:
        case CURLE_COULDNT_CONNECT:
        case CURLE_SSL_CONNECT_ERROR:
        case CURLE_OPERATION_TIMEDOUT:
            return true;
        case CURLE_GOT_NOTHING:
        case CURLE_PARTIAL_FILE:
        case CURLE_SEND_ERROR:
        case CURLE_RECV_ERROR:
            return method == "GET";
        default:
            return false;
    }
}

// The body may come in several pieces, hence the append. libcurl's size argument is always 1, so
// count is the number of bytes; returning any other number would end the transfer with an error.
size_t ReceiveBody(char* bytes, size_t, size_t count, void* response) {
    static_cast<HttpResponse*>(response)->body.append(bytes, count);
    return count;
}

// One line; the first one of an answer has no name.
size_t ReceiveHeader(char* bytes, size_t, size_t count, void* response) {
    const std::string line(bytes, count);
    const size_t colon = line.find(':');
    // The empty line that ends the headers is passed over here as well.
    if (colon == line.npos) return count;
    // Cuts blanks and the line end off the value. In "Age:  5\r\n" the colon is at 3, start is 6
    // and end 7, which leaves "5". For a value of blanks alone, min and max keep start and end
    // inside the line and give an empty text.
    const size_t start = std::min(line.find_first_not_of(" \t", colon + 1), count);
    const size_t end = std::max(line.find_last_not_of(" \t\r\n") + 1, start);
    // A header that comes again replaces the earlier value.
    static_cast<HttpResponse*>(response)->headers[line.substr(0, colon)] =
        line.substr(start, end - start);
    return count;
}

// Asked once in a second at least; true ends the request.
int IsStopped(void* is_stopped, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return *static_cast<const std::atomic<bool>*>(is_stopped);
}

// Each request has a connection of its own.
class CurlTransport final : public Transport {
public:
    CurlTransport(const std::string& folder, const HttpEndpoint& server, const std::string& user,
                  const std::string& password)
        : folder_(folder), server_(server), user_(user), password_(password) {}

    HttpResponse Get(const HttpRequest& request) override { return Send("GET", request); }
    HttpResponse Post(const HttpRequest& request) override { return Send("POST", request); }
    HttpResponse Put(const HttpRequest& request) override { return Send("PUT", request); }
    // May be called while another thread is in Send, hence the atomic. The flag is never cleared,
    // so later requests of this transport are ended too.
    void Stop() override { is_stopped_ = true; }

private:
    HttpResponse Send(const std::string& method, const HttpRequest& request) const {
        // Frees the handle on every way out, also when an option throws. If no handle could be
        // made, libcurl refuses the first option.
        const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> curl(curl_easy_init(),
                                                                       curl_easy_cleanup);
        // The value goes on as a variadic argument, so its type must be exactly what the option
        // expects: hence 1L, long(...) and curl_off_t(...) below. libcurl copies the strings, so
        // temporaries will do, except for CURLOPT_POSTFIELDS.
        const auto set = [&](CURLoption option, auto value) {
            if (curl_easy_setopt(curl.get(), option, value) != CURLE_OK)
                throw Common::Error(kFailed, "The HTTP library refuses an option.");
        };
        // Read before anything is sent, so a file that doesn't parse fails the request. A null
        // value, from a missing file, yields the defaults: 30 seconds become 30000 ms.
        const Json::Value settings = ReadJsonFile(folder_ + "/http.json");
        set(CURLOPT_URL,
            (server_.host + ':' + std::to_string(server_.port) + request.path).c_str());
        set(CURLOPT_PROTOCOLS_STR, "https");
        set(CURLOPT_PROXY, "");
        set(CURLOPT_NOSIGNAL, 1L);
        set(CURLOPT_TIMEOUT_MS, long(settings.get("timeout", 30).asDouble() * 1000));
        if (settings.isMember("authorities"))
            set(CURLOPT_CAINFO, (folder_ + '/' + settings["authorities"].asString()).c_str());
        if (!user_.empty()) {
            set(CURLOPT_USERNAME, user_.c_str());
            set(CURLOPT_PASSWORD, password_.c_str());
        }
        // PUT travels as a POST with another method word. The size is given because a body may
        // contain zero bytes. libcurl keeps only a pointer to the body, which the caller's request
        // holds until the transfer ends.
        if (method != "GET") {
            set(CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.body.size()));
            set(CURLOPT_POSTFIELDS, request.body.data());
            set(CURLOPT_CUSTOMREQUEST, method.c_str());
        }
        // libcurl doesn't copy the list, so it has to live until the transfer is over.
        std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> headers(nullptr,
                                                                            curl_slist_free_all);
        // Appending gives back the head of the same list; without release(), reset() would free
        // the list that it is about to keep.
        for (const auto& [name, value] : request.headers)
            headers.reset(curl_slist_append(headers.release(), (name + ": " + value).c_str()));
        set(CURLOPT_HTTPHEADER, headers.get());

        HttpResponse response;
        set(CURLOPT_WRITEFUNCTION, ReceiveBody);
        set(CURLOPT_WRITEDATA, &response);
        set(CURLOPT_HEADERFUNCTION, ReceiveHeader);
        set(CURLOPT_HEADERDATA, &response);
        set(CURLOPT_XFERINFOFUNCTION, IsStopped);
        set(CURLOPT_XFERINFODATA, &is_stopped_);
        set(CURLOPT_NOPROGRESS, 0L);
        // Only failures of the transfer throw. An answer with status 404 or 500 counts as a
        // success here and is returned with its status.
        if (const CURLcode failure = curl_easy_perform(curl.get()); failure != CURLE_OK)
            throw Common::Error(MayTryAgain(failure, method) ? kTryAgain : kFailed,
                                curl_easy_strerror(failure));
        // libcurl writes a long through this pointer, whatever the type of the response's field.
        long status = 0;
        curl_easy_getinfo(curl.get(), CURLINFO_RESPONSE_CODE, &status);
        response.status = status;
        return response;
    }

    const std::string folder_;
    const HttpEndpoint server_;
    const std::string user_, password_;
    std::atomic<bool> is_stopped_ = false;
};

class HttpClient final : public Core::Component,
                         public Common::DynamicCasterImpl,
                         public TransportFactory {
public:
    explicit HttpClient(const std::string& folder) : folder_(folder) {
        RegisterInterface<TransportFactory>(*this);
        // Comes before the first handle is made; left to curl_easy_init, this set-up could run in
        // several threads at once.
        curl_global_init(CURL_GLOBAL_ALL);
    }

    uint32_t GetVersion() override { return 1; }

    // The transport gets its own copy of the folder's path and doesn't refer back to this
    // component.
    std::unique_ptr<Transport> CreateTransport(const HttpEndpoint& endpoint,
                                               const Common::String& user_name,
                                               const Common::String& password) override {
        return std::make_unique<CurlTransport>(folder_, endpoint, Common::Utf8FromUtf16(user_name),
                                               Common::Utf8FromUtf16(password));
    }

private:
    const std::string folder_;
};

}  // namespace
}  // namespace Http

std::unique_ptr<Core::Component> OpenHttpClient(const std::string& folder) {
    return std::make_unique<Http::HttpClient>(folder);
}
