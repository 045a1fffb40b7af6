#include "agent/configuration_accessor.h"

#include <gtest/gtest.h>

#include "core/common/find_component.h"
#include "support/agent_data.h"
#include "support/thrown_error.h"

namespace Msp::Agent {
namespace {

TEST(ConfigurationAccessor, GivesWhatTheSecretFileSays) {
    AgentData agent;
    auto& accessor = Common::GetComponentByType<ConfigurationAccessor>(agent.components,
                                                                       kConfigurationAccessorId);
    EXPECT_EQ(accessor.GetConfiguration().Uplink().Address().Address(), "") << "there is no file";

    const std::string text = R"({
        "Uplink.Address.Address": "management.example.com",
        "RegistrationServer": {"Address": "https://account.example.com", "Port": 443},
        "Authentication": {"UserName": "Jörg", "Password": "secret"}
    })";
    agent.Write("configuration.json", text);
    auto configuration = accessor.GetConfiguration();
    EXPECT_EQ(configuration.Uplink().Address().Address(), "management.example.com");
    EXPECT_EQ(configuration.RegistrationServer().Address(), "https://account.example.com");
    EXPECT_EQ(configuration.RegistrationServer().Port(), 443u);
    EXPECT_EQ(configuration.Authentication(), (Common::Credentials{u"Jörg", u"secret"}));

    agent.Write("configuration.json", text, 0644);
    EXPECT_TRUE(ThrownError([&] { accessor.GetConfiguration(); }));
    agent.Write("configuration.json", R"({"RegistrationServer": {"Prot": 443}})");
    EXPECT_TRUE(ThrownError([&] { accessor.GetConfiguration(); }));
}

}  // namespace
}  // namespace Msp::Agent
