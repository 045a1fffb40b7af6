#include "support/provider.h"

namespace {

// Until the server has received it.
void WaitForRequest(const Provider& provider, const char* request) {
    for (int i = 0; i < 6000; ++i) {
        if (provider.ReadText("server/requests.log").find(request) != std::string::npos) return;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
}

}  // namespace

// The list of plans comes bit by bit. One that is cut short must not look like one without a plan.
// Others don't wait for it.
TEST(Stop, MakesNoPlanForAResourceThatMayHaveOne) {
    Provider provider;
    provider.Write("server/faults.json", R"([{"request": "/subscriptions/", "delay": 60}])");
    Json::Value answer;
    std::thread panel(
        [&] { answer = provider.Ask("configureBackup", R"({"isEnabled":1})", "102"); });
    WaitForRequest(provider, "POST /bc/api/subscriptions/");
    EXPECT_TRUE(
        provider.Ask("configureBackup", R"({"isEnabled":1})", "101", 30)["result"].isObject());
    provider.agent.Stop(SIGTERM);
    panel.join();
    EXPECT_EQ(answer["error"]["code"], -32014);
    EXPECT_EQ(provider.ReadText("server/requests.log").find("create_plan"), std::string::npos);
}

TEST(Stop, DoesNotWaitForAServerThatHangs) {
    Provider provider;
    provider.Write("server/faults.json", R"([{"request": "/groups/", "delay": 60}])");
    Json::Value answer;
    std::thread panel([&] { answer = provider.Ask("getCloudGroupInfo"); });
    WaitForRequest(provider, "/groups/");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
    provider.Write("server/faults.json", "[]");
    provider.StartAgent();
    panel.join();
    EXPECT_TRUE(answer.isMember("result"));
}
