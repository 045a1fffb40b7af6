#include "support/provider.h"

// The list of plans comes bit by bit. One that is cut short must not look like one without a plan.
TEST(Stop, MakesNoPlanForAResourceThatMayHaveOne) {
    Provider provider;
    Json::Value answer;
    std::thread panel(
        [&] { answer = provider.Ask("configureBackup", R"({"isEnabled":1})", "102"); });
    const auto is_polling = [&] {
        const std::string requests = provider.ReadText("server/requests.log");
        return requests.find("POST /bc/api/subscriptions/") != requests.npos;
    };
    for (int i = 0; i < 6000 && !is_polling(); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    provider.agent.Stop(SIGTERM);
    panel.join();
    EXPECT_EQ(answer["error"]["message"], "Hostdeck: exit");
    EXPECT_EQ(provider.ReadText("server/requests.log").find("create_plan"), std::string::npos);
}
