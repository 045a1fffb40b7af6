#pragma once

#include <functional>
#include <mutex>

#include "core/threads/event.h"
#include "hostdeck/server/rest.h"

namespace VizOdiziv::Hostdeck {

// One of the two consoles of the management server: where its paths begin, how to log in, and the
// token that it gave. Any thread may use it once it is connected.
class TransportItem {
public:
    // The event is set when the add-on stops. `authorize` renews the token, if that is due, and
    // tells whether there is one.
    TransportItem(std::string base_path, Common::Event& stop, std::function<bool()> authorize)
        : base_path_(std::move(base_path)), stop_(stop), authorize_(std::move(authorize)) {}

    // Until then every request is refused.
    void Connect(std::unique_ptr<Http::Transport> transport) { transport_ = std::move(transport); }

    // Ends all requests, for good.
    void Stop() {
        if (transport_) transport_->Stop();
    }

    const std::string& GetBasePath() const { return base_path_; }
    bool Authorization();  // a failure is traced

    // False when the add-on stops before the time is over.
    bool Wait(uint32_t seconds) { return !stop_.Wait(seconds * 1000); }

    void SetToken(const std::string& token);

    // Adds the token to the request, if there is one.
    HostdeckError PreQuery(Http::HttpRequest& request);

    // Sends it and traces both ways, secrets hidden.
    Http::HttpResponse Send(HttpMethod method, const Http::HttpRequest& request);

private:
    const std::string base_path_;
    Common::Event& stop_;
    const std::function<bool()> authorize_;
    std::unique_ptr<Http::Transport> transport_;

    std::mutex mutex_;
    std::string token_;
};

}  // namespace VizOdiziv::Hostdeck
