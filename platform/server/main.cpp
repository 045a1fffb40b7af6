// management_server FOLDER: the server that the agent is registered with, over HTTPS, with the data
// that console.h describes. It listens on this machine alone, at the port of settings.json, and
// shows the certificate in the folder's certificate.pem, where its key is too.
//
// requests.log receives a line for each request: "GET /bc/api/xqv/backup/plans/1". A test can have
// requests fail with faults.json, a list of what happens to those whose line contains a text:
//
//     [{"request": "GET /bc/", "times": 2, "delay": 5},  // answered after so many seconds
//      {"request": "/api/1/users", "status": 500, "answer": {"reason": "x"}},
//      {"request": "/api/1/groups", "status": 200, "answer": "<rubbish"},
//      {"request": "POST", "status": 200, "answer": [5], "headers": {"Retry-After": "60"}},
//      {"request": "POST", "drop": true}]                // the connection ends without an answer
//
// The first that fits counts, so many times as it says, or once.

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/ssl.hpp>
#include <cstdio>
#include <fstream>
#include <thread>

#include "console.h"

namespace asio = boost::asio;
namespace http = boost::beast::http;

namespace {

class Server {
public:
    explicit Server(const std::string& folder)
        : console_(folder), log_(folder + "/requests.log", std::ios::app) {
        tls_.use_certificate_chain_file(folder + "/certificate.pem");
        tls_.use_private_key_file(folder + "/certificate.pem", asio::ssl::context::pem);
    }

    void Run() {
        const auto port = uint16_t(console_.Load("settings")["port"].asUInt());
        asio::ip::tcp::acceptor acceptor(context_, {asio::ip::address_v4::loopback(), port});
        std::printf("The management server listens on port %d\n", port);
        std::fflush(stdout);
        for (;;) std::thread(&Server::Serve, this, acceptor.accept()).detach();
    }

private:
    // One request for each connection.
    void Serve(asio::ip::tcp::socket socket) try {
        boost::beast::ssl_stream<asio::ip::tcp::socket> stream(std::move(socket), tls_);
        stream.handshake(asio::ssl::stream_base::server);
        boost::beast::flat_buffer buffer;
        Console::Request request;
        http::read(stream, buffer, request);

        const Json::Value fault = TakeFault(request);
        std::this_thread::sleep_for(std::chrono::duration<double>(fault["delay"].asDouble()));
        if (fault["drop"].asBool()) return;
        Console::Response response;
        if (fault.isMember("status")) {
            const Json::Value& answer = fault["answer"];
            response.result(fault["status"].asUInt());
            response.body() = answer.isString() ? answer.asString() : answer.toStyledString();
            for (const std::string& name : fault["headers"].getMemberNames())
                response.set(name, fault["headers"][name].asString());
        } else {
            response = console_.Answer(request);
        }
        response.keep_alive(false);
        response.prepare_payload();
        http::write(stream, response);
        stream.shutdown();
    } catch (const boost::system::system_error&) {
        // The client has gone.
    } catch (const std::exception& error) {
        std::fprintf(stderr, "The management server failed: %s\n", error.what());
    }

    // Logs the request and gives what is to happen to it, or null.
    Json::Value TakeFault(const Console::Request& request) {
        const std::string line =
            std::string(request.method_string()) + ' ' + std::string(request.target());
        const std::lock_guard lock(mutex_);
        log_ << line << std::endl;
        Json::Value faults = console_.Load("faults");
        for (Json::ArrayIndex i = 0; i < faults.size(); ++i) {
            const Json::Value fault = faults[i];
            if (line.find(fault["request"].asString()) == line.npos) continue;
            const int times = fault.get("times", 1).asInt() - 1;
            if (times > 0)
                faults[i]["times"] = times;
            else
                faults.removeIndex(i, nullptr);
            console_.Save("faults", faults);
            return fault;
        }
        return {};
    }

    asio::io_context context_;
    asio::ssl::context tls_{asio::ssl::context::tls_server};
    Console console_;
    std::mutex mutex_;
    std::ofstream log_;
};

}  // namespace

int main(int argc, char** argv) {
    if (argc != 2) {
        std::fprintf(stderr, "Usage: management_server FOLDER\n");
        return 2;
    }
    try {
        Server(argv[1]).Run();
    } catch (const std::exception& error) {
        std::fprintf(stderr, "The management server failed: %s\n", error.what());
        return 1;
    }
}
