#include <gtest/gtest.h>

#include "support/provider.h"

namespace {

namespace fs = std::filesystem;

// One mount of the machine never ends by itself, whether it prints on and on or nothing any more.
// Another one waits for it, and then for the next start.
class EndlessMount : public testing::TestWithParam<const char*> {};

TEST_P(EndlessMount, EndsWithTheAgent) {
    Provider provider;
    const fs::path tool = provider.Path("lib/Tessarine/zelvamnt");
    fs::copy_file(tool, tool.string() + ".real");
    provider.Write("lib/Tessarine/zelvamnt", R"(#!/bin/sh
if grep -q 1766448000 "$4"; then touch "$AGENT_DATA/begun"; )" +
                                                 std::string(GetParam()) + R"(; fi
exec "$0.real" "$@"
)");
    std::thread endless([&] {
        const Json::Value answer = provider.Ask("mount", R"({"recoveryPoint": 1766448000})");
        EXPECT_EQ(answer["error"]["message"], "Hostdeck: exit");
    });
    while (!fs::exists(provider.Path("begun")))
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    provider.Ask("mount", R"({"recoveryPoint": 1766534400})", "", 0);
    EXPECT_TRUE(provider.Ask("getPermissions")["result"].isObject());

    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
    endless.join();
    EXPECT_FALSE(fs::exists(provider.Path("mounts/0/1766534400/disk1")));
    EXPECT_FALSE(fs::is_empty(provider.GetExchangeFolder() + "in"));
    for (const auto& file : fs::directory_iterator(provider.Path("var/AgentCommData")))
        EXPECT_EQ(file.path().filename(), "kvd-comm") << "options hold passwords";
}

INSTANTIATE_TEST_SUITE_P(Mounts, EndlessMount,
                         testing::Values("while sleep 0.1; do echo x; done",
                                         "exec sleep 600 >&- 2>&-"));

TEST(Mounts, TakeOddAnswersAndTexts) {
    Provider provider;
    // The server is asked for new certificates first.
    provider.Write("server/faults.json",
                   R"([{"request": "cloud", "status": 400, "answer": {"reason": 5}}])");
    const char kLocked[] = R"({"sliceURI": "/locked/hostdeck-1.qxfx/3", "password": ")";
    const auto mount = [&](const std::string& password) {
        return provider.Ask("mount", kLocked + password + "\"}");
    };
    EXPECT_EQ(mount(R"(archive secret\u0000x)")["error"]["code"], -32003);
    EXPECT_EQ(mount("archive secret")["result"]["pathes"].size(), 1u);
    // A panel's document takes six times its size when it is sent.
    provider.Write("backups/container-2/disk1/home/metadata.json", std::string(3 << 20, '\1'));
    const Json::Value refused =
        provider.Ask("getPanelMetaData", R"({"recoveryPoint": 1766966400})", "101")["error"];
    EXPECT_NE(refused["message"].asString().find("larger than 16 MiB"), std::string::npos);

    provider.Write("lib/Tessarine/post_mount.py", "#!/bin/sh\necho broken; exit 3\n");
    const std::string text =
        provider.Ask("unmount", R"({"recoveryPoint": 5})")["error"]["message"].asString();
    EXPECT_EQ(text,
              "Unmount: can not execute '/usr/lib/Quorvan/Tessarine/post_mount.py --purge "
              "--cont_id 0 --pit 5 2>&1', retCode: 3, err: 'broken\n'");
    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
    provider.StartAgent();
    EXPECT_TRUE(provider.Ask("getPermissions")["result"].isObject()) << "mounts alone fail";
}

// Two backups of one second are mounted for one point, and the script can't tell them apart.
TEST(Mounts, ShowNoOtherBackupOfTheSameTime) {
    Provider provider;
    Json::Value backup = provider.ReadJson("backups/host-1.json");
    backup["time"] = 1766880000;
    provider.Write("backups/host-1.json", Json::FastWriter().write(backup));
    const char kOfHost[] = R"({"sliceURI": "/backups/hostdeck-1.qxfx/1"})";
    const char kOfContainer[] = R"({"sliceURI": "/backups/hostdeck-101-2.qxfx/6"})";
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(provider.Ask("mount", kOfContainer)["result"].isObject());
    EXPECT_EQ(provider.Ask("mount", kOfHost)["error"]["code"], -32603);
    EXPECT_TRUE(provider.Ask("unmount", kOfHost)["result"].isObject());
    EXPECT_TRUE(provider.Ask("mount", kOfHost)["result"].isObject());
}

TEST(Mounts, EndByTheirUriWhenTheBackupIsGone) {
    Provider provider;
    const char kBackup[] = R"({"sliceURI": "/backups/hostdeck-1.qxfx/1"})";
    EXPECT_TRUE(provider.Ask("mount", kBackup)["result"].isObject());
    fs::remove(provider.Path("backups/host-1.json"));
    EXPECT_TRUE(provider.Ask("unmount", kBackup)["result"].isObject());
    EXPECT_FALSE(fs::exists(provider.Path("mounts/0/1766448000/disk1")));
    EXPECT_EQ(provider.Ask("unmount", kBackup)["error"]["code"], -32003) << "none is mounted";
}

TEST(Mounts, OfACustomerAreNotForTheNextOneWithHisContainersNumber) {
    Provider provider;
    const char kPoint[] = R"({"recoveryPoint": 1766880000})";
    EXPECT_TRUE(provider.Ask("mount", kPoint, "101")["result"].isObject());
    provider.Write("containers.list", "101 {a1b2c3d4-1020-4102-8102-000000000102}\n");
    EXPECT_EQ(provider.Ask("mount", kPoint, "101")["error"]["code"], -32003);

    Json::Value catalogue = provider.ReadJson("catalogue.json");
    Json::Value& backup = catalogue[1]["Attributes"];  // of the same second, in another archive
    backup["Instances"][0] = "A1B2C3D4-1020-4102-8102-000000000102";
    backup["CreationTime:i64"] = 1766880000;
    provider.Write("catalogue.json", Json::FastWriter().write(catalogue));
    EXPECT_EQ(provider.Ask("mount", kPoint, "101")["error"]["code"], -32603);
}

TEST(Mounts, LeaveNothingWhenTheToolFails) {
    Provider provider;
    const std::string tool = "lib/Tessarine/zelvamnt";
    fs::rename(provider.Path(tool), provider.Path(tool + ".real"));
    provider.Write(tool, "#!/bin/sh\n\"$0.real\" \"$@\"\nexit 1\n");
    fs::permissions(provider.Path(tool), fs::perms::owner_all);
    EXPECT_TRUE(provider.Ask("mount", R"({"recoveryPoint": 1766448000})")["error"].isObject());
    EXPECT_FALSE(fs::exists(provider.Path("mounts/0/1766448000/disk1")));
}

// One volume of the two was there by then.
TEST(Mounts, OfAKilledAgentAreMadeAnew) {
    Provider provider;
    fs::copy(provider.Path("backups/container-1/disk1"), provider.Path("backups/container-1/disk2"),
             fs::copy_options::recursive);
    const fs::path tool = provider.Path("lib/Tessarine/zelvamnt");
    fs::copy_file(tool, tool.string() + ".real");
    provider.Write("lib/Tessarine/zelvamnt", R"(#!/bin/sh
"$0.real" "$@" && cd "$AGENT_DATA" || exit
[ -e begun ] || { rm -r mounts/101/*/disk2; touch begun; sleep 60; }
)");
    const char kPoint[] = R"({"recoveryPoint": 1766880000})";
    provider.Ask("mount", kPoint, "101", 0);
    while (!fs::exists(provider.Path("begun")))
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    provider.agent.Stop(SIGKILL);
    provider.StartAgent();
    EXPECT_EQ(provider.Ask("mount", kPoint, "101")["result"]["pathes"].size(), 2u);
}

// The archive has one more backup, before that of the container. The catalogue's row may name the
// archive instead of the backup.
TEST(Mounts, OfContainersAreTheirOwnInSharedArchives) {
    Provider provider;
    provider.Write("backups/host-2/disk1/home/metadata.json", "own");
    const Json::Value archive = "/backups/hostdeck-1.qxfx", backup = "/backups/hostdeck-1.qxfx/2";
    const std::pair<Json::Value, Json::Value> rows[] = {
        {backup, backup}, {backup, archive}, {archive, archive}};
    for (const auto& [id, uri] : rows) {
        Json::Value catalogue = provider.ReadJson("catalogue.json");
        Json::Value& row = catalogue[1]["Attributes"];
        row["Instances"][0] = "A1B2C3D4-1020-4102-8102-000000000102";
        row["ID"] = id;
        row["SliceUri"] = uri;
        provider.Write("catalogue.json", Json::FastWriter().write(catalogue));

        const char kArchive[] = R"({"sliceURI": "/backups/hostdeck-1.qxfx"})";
        const auto ask = [&](const char* method) {
            return provider.Ask(method, kArchive, "102")["result"];
        };
        EXPECT_EQ(ask("mount")["pathes"][0], provider.Path("mounts/102/1766534400/disk1"));
        ask("unmountAll");
        EXPECT_EQ(provider.Ask("mount", kArchive, "101")["error"]["code"], -32003);
        EXPECT_EQ(ask("getPanelMetaData")["metadata"], "own");
        EXPECT_EQ(
            provider.Ask("getPanelMetaData", R"({"recoveryPoint": 1766534400})", "102")["result"],
            ask("getPanelMetaData"));
        EXPECT_TRUE(ask("recoverMachine").isObject());
        EXPECT_TRUE(
            provider.Ask("recoverMachine", R"({"recoveryPoint": 1766534400})", "102")["result"]
                .isObject());
    }
    for (const Json::Value& recovery : provider.ReadJson("server/recoveries.json"))
        EXPECT_EQ(recovery["backupId"], backup);
}

}  // namespace
