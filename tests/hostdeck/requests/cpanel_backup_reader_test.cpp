#include "hostdeck/requests/cpanel_backup_reader.h"

#include <gtest/gtest.h>

#include "core/common/messages.h"
#include "core/file/messages.h"
#include "core/threads/event.h"
#include "hostdeck/requests/messages.h"
#include "support/agent_data.h"
#include "support/archive_agent.h"
#include "support/recording_bridge.h"

namespace HostdeckBackup {
namespace {

struct NoComponents final : Core::ComponentContainer {
    Core::Component* GetComponent(uint32_t) override { return nullptr; }
};

TEST(CPanelRestoreSession, TellsWhyThereIsNoCPanelData) {
    const auto open = [](const char16_t* uri, Core::ComponentContainer& components) {
        const Common::Error error =
            CPanelRestoreSession(uri, {}, {}, components, VizOdiziv::CreateStandardCanceller())
                .Open();
        EXPECT_EQ(error.GetCode(), Messages::NoCPanelData.code);
        return error.GetReason();
    };
    NoComponents no_components;
    EXPECT_EQ(open(u"/backups/site/1", no_components).GetCode(), Messages::ComponentNotFound.code);

    AgentData agent;
    std::filesystem::create_directories(agent.folder + "/backups/site");
    agent.Write("backups/site.json", R"({"uri": "/backups/site/1", "stream": "/backups/site"})");
    EXPECT_EQ(open(u"/backups/site/1", agent.components).GetCode(), 0u) << "nothing failed";
    EXPECT_EQ(open(u"/backups/site/2", agent.components).GetCode(), 0x15E0138u);
}

TEST(CPanelRestoreSession, DoesNotWaitForAnotherAgentOnceItIsCancelled) {
    Common::Event asked(true, false), cancelled(true, false);
    const auto bridge = std::make_shared<VizOdiziv::RecordingBridge>();
    bridge->OnCall = [&](const std::string& call) {
        if (call == "Cancel") cancelled.Set();
        if (!call.starts_with("Open ")) return;
        asked.Set();
        cancelled.Wait(60'000);
        throw Common::Error(Messages::Canceled);
    };
    VizOdiziv::ArchiveAgent other([&] { return bridge; });
    const std::string archive =
        "bsp://127.0.0.1:" + std::to_string(other.GetArguments().Port) + "/site";

    AgentData agent;
    std::filesystem::create_directories(
        agent.folder + "/backups/site.applications/8F0372E1-9FED-42C3-8F8D-664FDD223C5E");
    agent.Write("backups/site.json",
                R"({"uri": ")" + archive + R"(/1", "stream": ")" + archive + R"("})");
    const std::shared_ptr canceller = VizOdiziv::CreateStandardCanceller();
    auto result = std::async(std::launch::async, [&] {
        const auto uri = Common::Utf16FromUtf8(archive + "/1");
        return CPanelRestoreSession(uri, {}, {}, agent.components, canceller).Open();
    });
    EXPECT_TRUE(asked.Wait(60'000));
    canceller->Cancel();
    EXPECT_TRUE(result.get().FindByCode(Messages::Canceled.code));
    EXPECT_TRUE(cancelled.Wait(0));
}

}  // namespace
}  // namespace HostdeckBackup
