#pragma once

#include <functional>
#include <memory>
#include <string>

// The agent's client of its own core, which knows the account that the machine belongs to. Texts
// are UTF-8.
namespace MundrelClient {

constexpr uint32_t kClientFactoryId = 722;

struct MundrelClientOptions {
    bool flag = false;
    uint32_t number1 = 30;
    uint32_t number2 = 30;
    std::function<void()> callback1;
    std::function<void()> callback2;
};

struct Account {
    std::string id;
    std::string user_id;  // on the management server
};

class Client {
public:
    virtual ~Client() = default;
    virtual std::string GetToken(const std::string& subject) = 0;  // for the backup console
    virtual Account GetAccount() = 0;
};

class ClientFactory {
public:
    virtual ~ClientFactory() = default;
    virtual std::unique_ptr<Client> CreateClient(const MundrelClientOptions& options) = 0;
};

}  // namespace MundrelClient
