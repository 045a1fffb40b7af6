#include "network/client_credentials.h"

#include <openssl/crypto.h>

#include <string_view>
#include <utility>

namespace Network {
namespace {

enum Method : uint32_t {
    PasswordMethod = 0,
    // The connection itself tells who is there.
    LocalMethod = 32,
    PipeMethod = 64
};

// Up to the first NUL: the peer would take what follows for the next text.
void AppendText(std::vector<uint8_t>& data, std::u16string_view text) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
    data.insert(data.end(), bytes, bytes + (text.size() + 1) * sizeof(char16_t));
}

class DefClientAuthHandler final : public ClientAuthHandler {
public:
    DefClientAuthHandler(uint32_t method, const Common::String& user,
                         const Common::String& password)
        : method_(method) {
        if (method != PasswordMethod) return;
        // Once and for all, so that no copy stays behind.
        data_.reserve((user.size() + password.size() + 2) * sizeof(char16_t));
        AppendText(data_, user.c_str());
        AppendText(data_, password.c_str());
    }
    DefClientAuthHandler(const DefClientAuthHandler&) = delete;
    DefClientAuthHandler& operator=(const DefClientAuthHandler&) = delete;
    ~DefClientAuthHandler() override { OPENSSL_cleanse(data_.data(), data_.size()); }

    Status Step(ConstBytes, std::vector<uint8_t>& token) override {
        token = std::exchange(data_, {});
        return token.empty() && method_ != LocalMethod && method_ != PipeMethod ? Failed : Complete;
    }

private:
    const uint32_t method_;
    std::vector<uint8_t> data_;  // user name and password, each with its NUL
};

class DefClientAuthProvider final : public ClientAuthProvider {
public:
    uint32_t GetMethods() const override { return PipeMethod; }

    std::unique_ptr<ClientAuthHandler> CreateHandler(uint32_t method, const Common::String&,
                                                     const Common::String& user,
                                                     const Common::String& password) override {
        return std::make_unique<DefClientAuthHandler>(method, user, password);
    }
};

}  // namespace

ClientAuthProvider& GetDefaultClientAuthProvider() {
    static DefClientAuthProvider provider;
    return provider;
}

}  // namespace Network
