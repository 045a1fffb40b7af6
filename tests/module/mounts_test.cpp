#include <gtest/gtest.h>

#include "support/provider.h"

namespace {

namespace fs = std::filesystem;

// One mount of the machine never ends by itself, however much it prints; another one waits for it.
TEST(Mounts, EndWithTheAgent) {
    Provider provider;
    const fs::path tool = provider.Path("lib/Tessarine/zelvamnt");
    fs::copy_file(tool, tool.string() + ".real");
    provider.Write("lib/Tessarine/zelvamnt", R"(#!/bin/sh
if grep -q 1766448000 "$4"; then touch "$AGENT_DATA/begun"; while sleep 0.1; do echo x; done; fi
exec "$0.real" "$@"
)");
    const auto mount = [&](const char* point) {
        EXPECT_EQ(provider.Ask("mount", point)["error"]["message"], "Hostdeck: exit");
    };
    std::thread endless(mount, R"({"recoveryPoint": 1766448000})");
    while (!fs::exists(provider.Path("begun")))
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    std::thread waiting(mount, R"({"recoveryPoint": 1766534400})");
    while (provider.ReadText("agent.log").find("Mount pit=1766534400") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));

    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
    endless.join();
    waiting.join();
    EXPECT_FALSE(fs::exists(provider.Path("mounts/0/1766534400/disk1")));
    for (const auto& file : fs::directory_iterator(provider.Path("var/AgentCommData")))
        EXPECT_EQ(file.path().filename(), "kvd-comm") << "options hold passwords";
}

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

    provider.Write("lib/Tessarine/post_mount.py", "#!/bin/sh\necho broken; exit 3\n");
    const std::string text =
        provider.Ask("unmount", R"({"recoveryPoint": 5})")["error"]["message"].asString();
    EXPECT_EQ(text,
              "Unmount: can not execute '/usr/lib/Quorvan/Tessarine/post_mount.py --purge "
              "--cont_id 0 --pit 5 2>&1', retCode: 3, err: 'broken\n'");
}

// The archive has one more backup, before that of the container.
TEST(Mounts, OfContainersAreTheirOwnInSharedArchives) {
    Provider provider;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    for (Json::Value& row : catalogue)
        if (row["Attributes"]["SliceUri"] == "/backups/hostdeck-1.qxfx/2")
            row["Attributes"]["Instances"][0] = "A1B2C3D4-1020-4102-8102-000000000102";
    provider.Write("catalogue.json", Json::FastWriter().write(catalogue));
    const char kArchive[] = R"({"sliceURI": "/backups/hostdeck-1.qxfx"})";
    EXPECT_EQ(provider.Ask("mount", kArchive, "102")["result"]["pathes"][0],
              provider.Path("mounts/102/1766534400/disk1"));
    EXPECT_EQ(provider.Ask("mount", kArchive, "101")["error"]["code"], -32003);
}

}  // namespace
