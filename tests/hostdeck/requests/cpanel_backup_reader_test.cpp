#include "hostdeck/requests/cpanel_backup_reader.h"

#include <gtest/gtest.h>

#include "core/common/messages.h"
#include "hostdeck/requests/messages.h"
#include "support/agent_data.h"

namespace HostdeckBackup {
namespace {

struct NoComponents final : Core::ComponentContainer {
    Core::Component* GetComponent(uint32_t) override { return nullptr; }
};

TEST(CPanelRestoreSession, TellsWhyThereIsNoCPanelData) {
    const auto open = [](const char16_t* uri, Core::ComponentContainer& components) {
        const Common::Error error = CPanelRestoreSession(uri, {}, {}, components).Open();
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

}  // namespace
}  // namespace HostdeckBackup
