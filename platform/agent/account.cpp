#include "account.h"

#include "agent/mundrel_client.h"
#include "core/common/dynamic_caster.h"
#include "core/common/error.h"
#include "json_file.h"
#include "secret_file.h"

namespace MundrelClient {
namespace {

class AccountClient final : public Client {
public:
    explicit AccountClient(const std::string& path) : path_(path) {}

    std::string GetToken(const std::string&) override { return Read("token"); }
    Account GetAccount() override { return {Read("id"), Read("userId")}; }

private:
    std::string Read(const char* name) const {
        const Common::Descriptor file = OpenSecretFile(path_);
        const Json::Value account = file ? ReadJsonFile(PathOf(file)) : Json::Value();
        if (!account.isMember(name)) throw Common::Error(1, "The agent has no account.");
        return account[name].asString();
    }

    const std::string path_;
};

class Accounts final : public Core::Component,
                       public Common::DynamicCasterImpl,
                       public ClientFactory {
public:
    explicit Accounts(const std::string& folder) : path_(folder + "/account.json") {
        RegisterInterface<ClientFactory>(*this);
    }

    uint32_t GetVersion() override { return 1; }

    std::unique_ptr<Client> CreateClient(const MundrelClientOptions&) override {
        return std::make_unique<AccountClient>(path_);
    }

private:
    const std::string path_;
};

}  // namespace
}  // namespace MundrelClient

std::unique_ptr<Core::Component> OpenAccount(const std::string& folder) {
    return std::make_unique<MundrelClient::Accounts>(folder);
}
