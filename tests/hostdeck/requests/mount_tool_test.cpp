#include "hostdeck/requests/mount_tool.h"

#include <gmock/gmock.h>

#include <thread>

#include "hostdeck/json_rpc_error.h"
#include "hostdeck/requests/messages.h"
#include "platform/agent/private_folders.h"
#include "support/agent_data.h"
#include "support/blocked_call.h"
#include "support/document.h"
#include "support/thrown_error.h"

namespace VizOdiziv::Hostdeck {
namespace {

using testing::ElementsAre;

TEST(Mounts, WaitForThoseOfTheSameContainerAlone) {
    Common::Event stop(true, false);
    Mounts mounts(stop);
    const auto purge = [&](const char* container) {
        return ThrownError([&] { mounts.PurgeAllDevices(container); }).GetCode();
    };
    std::unique_lock mount(mounts.GetMutex("101"));
    auto waiting = BlockedCall([&] { return purge("101"); });
    EXPECT_FALSE(mounts.PurgeByTimeout(1800, "101"));
    EXPECT_EQ(purge("102"), Messages::CannotExecute.code) << "there is no script";
    EXPECT_TRUE(IsBlocked(waiting));
    mount.unlock();
    EXPECT_EQ(waiting.get(), Messages::CannotExecute.code);
}

// With the agent's own script, in folders that only one thread sees. Of the two volumes one has
// been there for half an hour.
TEST(Mounts, GoWithTheirFirstVolume) {
    AgentData agent;
    const std::filesystem::path data = agent.folder, mounted = data / "mounts/0/5";
    for (const char* folder : {"lib/Tessarine", "var", "a", "b"})
        std::filesystem::create_directories(data / folder);
    agent.Write("lib/Tessarine/post_mount.py",
                ReadProjectFile("platform/tools/post_mount.py", false), 0700);
    agent.Write("lib/Tessarine/zelvamnt",
                "#!/bin/sh\nfor v in a b; do $2 --pit 5 --mount $AGENT_DATA/$v; done\n", 0700);
    const std::string path = getenv("PATH");
    setenv("PATH", ("/usr/lib/Quorvan/Tessarine:" + path).c_str(), true);
    setenv("AGENT_DATA", data.c_str(), true);
    bool is_private = false;
    std::thread([&] {
        is_private = MakeModuleFoldersPrivate(data);
        if (!is_private) return;
        Common::Event stop(true, false);
        Mounts mounts(stop);
        EXPECT_EQ(mounts.MountSlice(kHost, 5, {"owner", u"/backups", u""}, {}).size(), 2u);
        EXPECT_TRUE(mounts.PurgeByTimeout(1800, kHost));
        EXPECT_TRUE(exists(mounted / "a") && exists(mounted / "b"));
        last_write_time(mounted / "a", last_write_time(data) - std::chrono::hours(1));
        EXPECT_TRUE(mounts.PurgeByTimeout(1800, kHost));
        EXPECT_TRUE(is_empty(mounted));
    }).join();
    setenv("PATH", path.c_str(), true);
    unsetenv("AGENT_DATA");
    if (!is_private) GTEST_SKIP() << "may not mount here";
}

TEST(Mounts, ReadWhatTheToolPrints) {
    const MountToolOutput output(
        "MNTDIR:/none\nDEVICE:b\nx DEVICE:a\nMNTDIR:/old\nDM\nMNTDIR:/m n\nDEVICE:c");
    EXPECT_THAT(output.devices, ElementsAre("a", "b", "c"));
    EXPECT_THAT(output.folders, ElementsAre("/m n"));

    const struct {
        std::string output;
        int32_t code;
        Common::String message;
    } failures[] = {
        {"x\n| eRRor 0x29B1396 : Wrong: no\r\ny", -32012, u"Wrong: no"},
        {"Error 0x1: first\nError 40014:last\nError\n", -32009, u"last"},
        {"Error 0xG: x\n Error 1: x", kInternalError, u"Error 0xG: x\n Error 1: x"},
    };
    for (const auto& [text, code, message] : failures) {
        EXPECT_EQ(ParseMountToolError(text).Code, code) << text;
        EXPECT_EQ(ParseMountToolError(text).Message, message) << text;
    }
    // A secret may look like the code.
    const HostdeckError error = ParseMountToolError(
        "Error 0x40014: 4: 40 ", {{"--password", "4"}, {"--net-password", "40 "}});
    EXPECT_EQ(error.Code, kAccessDenied);
    EXPECT_EQ(error.Message, u"<hidden>");

    const Mounts::Options address = {{"--filename", "smb://anna:s3%20cret@nas/b"}};
    EXPECT_EQ(ParseMountToolError("Error 1: password=s3 cret", address).Message,
              u"password=<hidden>");

    const std::string padding(1020, 'x');  // a long text is cut, but never to half a password
    EXPECT_EQ(ParseMountToolError(padding + "s3cret", {{"--password", "s3cret"}}).Message,
              Common::Utf16FromUtf8(padding + "<hid"));
}

// A customer may choose the archive's password, and reads the answer.
TEST(Mounts, TellNoGuessAtTheSharesPasswordFromAnother) {
    const struct {
        Common::String output, shown;  // {0}: the archive's password, {1}: the share's
    } cases[] = {
        {u"Cannot open smb://me:{1}@nas/a: no", u"Cannot open smb://<hidden>@nas/a: no"},
        {u"Cannot open smb://me:{1}%21@nas/a", u"Cannot open smb://<hidden>@nas/a"},
        {u"mount -o user=me,password={1} //nas/a", u"<hidden>"},
        {u"'{0}' or '{1}' is wrong", u"<hidden>"},
        {u"smb://me:{1}@nas/a: '{0}' is wrong", u"<hidden>"},
    };
    for (const auto& [output, shown] : cases) {
        const auto print = [&](const std::string& guess, const std::string& secret) {
            return Common::Utf8FromUtf16(Common::Format(output, guess, secret));
        };
        const auto ask = [&](const std::string& guess, const std::string& secret) {
            return ParseMountToolError(print(guess, secret),
                                       {{"--password", guess}, {"--net-password", secret}})
                .Message;
        };
        EXPECT_EQ(ask("mine", "s3cr@t"), shown);
        const std::string text = print("mine", "s3cr@t");
        for (size_t begin = 0; begin < text.size(); ++begin)
            for (size_t size = 1; size <= text.size() - begin; ++size) {
                const std::string guess = text.substr(begin, size);
                ASSERT_EQ(ask(guess, "s3cr@t"), ask(guess, "0ther!!")) << guess;
            }
    }
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
