/*
 * Stops a running agent in the middle of its requests and checks what the callers get. Each test
 * slows the provider's server down through server/faults.json, asks from threads of its own, waits
 * until a log shows that the requests are under way, and only then sends SIGTERM. The answers are
 * read after the join, since the asking threads write them.
 */
#include "support/provider.h"

namespace {

// Polls every 10 ms, up to 6000 times, so it gives up after about a minute and says nothing; the
// checks behind it have to tell.
void WaitForText(const Provider& provider, const char* file, const char* text) {
    for (int i = 0; i < 6000; ++i) {
        if (provider.ReadText(file).find(text) != std::string::npos) return;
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
    WaitForText(provider, "server/requests.log", "POST /bc/api/subscriptions/");
    EXPECT_TRUE(
        provider.Ask("configureBackup", R"({"isEnabled":1})", "101", 30)["result"].isObject());
    provider.agent.Stop(SIGTERM);
    panel.join();
    EXPECT_EQ(answer["error"]["code"], -32014);
    EXPECT_EQ(provider.ReadText("server/requests.log").find("create_plan"), std::string::npos);
}

TEST(Stop, DoesNotWaitForNeighboursThatHang) {
    Provider provider;
    const std::string catalogue = provider.ReadText("catalogue.json");
    provider.Write("catalogue.json", "[60]");
    provider.Write("server/faults.json", R"([{"request": "/groups/", "delay": 60}])");
    Json::Value size, group;
    std::thread size_panel([&] { size = provider.Ask("getCloudArchivesTotalSize"); });
    std::thread group_panel([&] { group = provider.Ask("getCloudGroupInfo"); });
    WaitForText(provider, "agent.log", "OnGetCloudArchivesTotalSize: begin");
    WaitForText(provider, "server/requests.log", "/groups/");
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(15));
    // Both delays are taken away before the agent starts again, or it would run into them while
    // the panels wait for their results.
    provider.Write("catalogue.json", catalogue);
    provider.Write("server/faults.json", "[]");
    provider.StartAgent();
    size_panel.join();
    group_panel.join();
    EXPECT_TRUE(size.isMember("result") && group.isMember("result"));
}
