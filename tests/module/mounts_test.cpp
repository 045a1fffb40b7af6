/*
 * Drives a running agent through whole backup requests and checks what it answers, what it leaves
 * under mounts/ and what reaches the server. Each test builds its own Provider, edits the files
 * that stand for the world around the agent (the catalogue, the backup list, the profiles, the
 * tools' scripts) and then sends requests with Ask. A mount lands in
 * mounts/<container>/<time>/<volume>, with 0 for the machine when no container is given, so two
 * backups of one second compete for one folder. Many tests build on this by giving several backups
 * the same time. Where a test is about a restart, the order of Stop, the edits and StartAgent is
 * part of what it checks.
 */
#include <gtest/gtest.h>

#include <set>

#include "support/provider.h"

namespace {

namespace fs = std::filesystem;

// Takes a whole document. Callers read a file, change a few fields and hand everything back, so
// that the fields they don't touch stay as the Provider made them.
void WriteJson(const Provider& provider, const std::string& file, const Json::Value& value) {
    provider.Write(file, Json::FastWriter().write(value));
}

// One mount of the machine never ends by itself, whether it prints on and on or nothing any more.
// Another one waits for it, and then for the next start.
class EndlessMount : public testing::TestWithParam<const char*> {};

TEST_P(EndlessMount, EndsWithTheAgent) {
    Provider provider;
    const fs::path tool = provider.Path("lib/Tessarine/zelvamnt");
    // The real tool stays reachable beside the script that takes its name. It has to be copied
    // before the next write replaces it.
    fs::copy_file(tool, tool.string() + ".real");
    // The script finds the time in the file given as its fourth argument, so the mount of
    // 1766448000 hangs while others go on to the real tool. The marker file is made before the
    // hanging part, which does not return.
    provider.Write("lib/Tessarine/zelvamnt", R"(#!/bin/sh
if grep -q 1766448000 "$4"; then touch "$AGENT_DATA/begun"; )" +
                                                 std::string(GetParam()) + R"(; fi
exec "$0.real" "$@"
)");
    // This request gets its answer no earlier than the agent's end, so it needs a thread of its
    // own. The error expected here is the one that the stop gives to a mount it cuts off.
    std::thread endless([&] {
        const Json::Value answer = provider.Ask("mount", R"({"recoveryPoint": 1766448000})");
        EXPECT_EQ(answer["error"]["message"], "Hostdeck: exit");
    });
    // Without this wait the second mount could reach the tool first, and then nothing would be
    // queued behind the endless one.
    while (!fs::exists(provider.Path("begun")))
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // The last argument of 0 matters: this mount can't be answered before the stop below, so the
    // call has to return without its answer.
    provider.Ask("mount", R"({"recoveryPoint": 1766534400})", "", 0);
    // A hanging mount may hold up other mounts, but not requests of another kind.
    EXPECT_TRUE(provider.Ask("getPermissions")["result"].isObject());

    // The agent has to end in order, with status 0, while the tool would still run. Joining the
    // thread before this would wait forever, as its request ends with the agent.
    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
    endless.join();
    // The second mount must not slip in during the stop, when the first one lets go. Its request
    // is still in the exchange folder, which is how the next start can find it.
    EXPECT_FALSE(fs::exists(provider.Path("mounts/0/1766534400/disk1")));
    EXPECT_FALSE(fs::is_empty(provider.GetExchangeFolder() + "in"));
    // The options file of the interrupted tool must go too, although the tool did not end in the
    // usual way.
    for (const auto& file : fs::directory_iterator(provider.Path("var/AgentCommData")))
        EXPECT_EQ(file.path().filename(), "kvd-comm") << "options hold passwords";
}

// The first value keeps output coming, ten lines a second, so a reader that waits for a pause or
// an end gets none. The second closes both outputs and lives on for ten minutes, so the end of the
// output must not be taken for the end of the process.
INSTANTIATE_TEST_SUITE_P(Mounts, EndlessMount,
                         testing::Values("while sleep 0.1; do echo x; done",
                                         "exec sleep 600 >&- 2>&-"));

TEST(Mounts, TakeOddAnswersAndTexts) {
    Provider provider;
    // The server is asked for a new certificate of an online storage first.
    provider.Write("server/faults.json",
                   R"([{"request": "cloud", "status": 400, "answer": {"reason": 5}}])");
    // The server's refusal carries a number where a reason in words would be expected. The mount
    // has to get over both the refusal and the odd type, and still give its one folder.
    EXPECT_EQ(provider.Ask("mount", R"({"recoveryPoint": 1766793600})")["result"]["pathes"].size(),
              1u);
    // The text stops inside the password's quotes, and the function below adds the password and
    // closes them.
    const char kLocked[] = R"({"sliceURI": "/locked/hostdeck-1.qxfx/3", "password": ")";
    const auto mount = [&](const std::string& password) {
        return provider.Ask("mount", kLocked + password + "\"}");
    };
    // In a raw string the escape reaches the JSON parser as it stands and becomes a zero character
    // there. Cut at that character, the password would be "archive secret", which the next line
    // shows to be the right one. So the refusal proves that the password is compared in full
    // length.
    EXPECT_EQ(mount(R"(archive secret\u0000x)")["error"]["code"], -32003);
    EXPECT_EQ(mount("archive secret")["result"]["pathes"].size(), 1u);
    // A panel's document takes six times its size when it is sent.
    provider.Write("backups/container-2/disk1/home/metadata.json", std::string(3 << 20, '\1'));
    const Json::Value refused =
        provider.Ask("getPanelMetaData", R"({"recoveryPoint": 1766966400})", "101")["error"];
    EXPECT_NE(refused["message"].asString().find("larger than 16 MiB"), std::string::npos);

    // From here to the end of the test the unmount script fails, also for the agent's own calls at
    // its stop and start.
    provider.Write("lib/Tessarine/post_mount.py", "#!/bin/sh\necho broken; exit 3\n");
    const std::string text =
        provider.Ask("unmount", R"({"recoveryPoint": 5})")["error"]["message"].asString();
    // The text is compared as a whole, so a change in the command line shows up here. The 0 is the
    // machine, the 5 is the point from the request, and the script's output keeps its line break.
    // Nothing was mounted for point 5, yet the script is run.
    EXPECT_EQ(text,
              "Unmount: can not execute '/usr/lib/Quorvan/Tessarine/post_mount.py --purge "
              "--cont_id 0 --pit 5 2>&1', retCode: 3, err: 'broken\n'");
    // A failing unmount changes neither the exit status nor the next start.
    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
    provider.StartAgent();
    EXPECT_TRUE(provider.Ask("getPermissions")["result"].isObject()) << "mounts alone fail";
}

// Two backups of one second are mounted for one point, and the script can't tell them apart.
TEST(Mounts, ShowNoOtherBackupOfTheSameTime) {
    Provider provider;
    Json::Value backup = provider.ReadJson("backups/host-1.json");
    // This is the time of the container's backup, so both backups now belong in
    // mounts/0/1766880000 when the machine asks for them.
    backup["time"] = 1766880000;
    provider.Write("backups/host-1.json", Json::FastWriter().write(backup));
    const char kOfHost[] = R"({"sliceURI": "/backups/hostdeck-1.qxfx/1"})";
    const char kOfContainer[] = R"({"sliceURI": "/backups/hostdeck-101-2.qxfx/6"})";
    // The second round asks for what is already mounted, which is no error. Only another backup at
    // the same point is one.
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(provider.Ask("mount", kOfContainer)["result"].isObject());
    EXPECT_EQ(provider.Ask("mount", kOfHost)["error"]["code"], -32603);
    // Unmounting goes by the point, so naming the host's backup also takes away the container's
    // backup that is there in its place. After that the folder is free and the host's own can be
    // mounted.
    EXPECT_TRUE(provider.Ask("unmount", kOfHost)["result"].isObject());
    EXPECT_TRUE(provider.Ask("mount", kOfHost)["result"].isObject());
}

TEST(Mounts, EndByTheirUriWhenTheBackupIsGone) {
    Provider provider;
    const char kBackup[] = R"({"sliceURI": "/backups/hostdeck-1.qxfx/1"})";
    EXPECT_TRUE(provider.Ask("mount", kBackup)["result"].isObject());
    // The address holds no time, while the folder is named by it. With the backup gone from the
    // list, the agent must still know from the mount itself which point the address belongs to.
    fs::remove(provider.Path("backups/host-1.json"));
    EXPECT_TRUE(provider.Ask("unmount", kBackup)["result"].isObject());
    EXPECT_FALSE(fs::exists(provider.Path("mounts/0/1766448000/disk1")));
    EXPECT_EQ(provider.Ask("unmount", kBackup)["error"]["code"], -32003) << "none is mounted";
}

// Also when the agent has started anew meanwhile.
TEST(Mounts, OfACustomerAreNotForTheNextOneWithHisContainersNumber) {
    Provider provider;
    const char kPoint[] = R"({"recoveryPoint": 1766880000})";
    const auto mount = [&] { return provider.Ask("mount", kPoint, "101"); };
    EXPECT_TRUE(mount()["result"].isObject());
    // Number 101 now has another identifier, so it is another customer's container, though
    // requests and folders still say 101.
    provider.Write("containers.list", "101 {a1b2c3d4-1020-4102-8102-000000000102}\n");
    provider.agent.Stop(SIGTERM);
    provider.StartAgent();

    // He has a backup of the same second, on another volume.
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    // The catalogue has the identifier in capitals and without braces, the list of containers in
    // small letters with braces. Both must count as the same one.
    catalogue[1]["Attributes"]["Instances"][0] = "A1B2C3D4-1020-4102-8102-000000000102";
    catalogue[1]["Attributes"]["CreationTime:i64"] = 1766880000;
    WriteJson(provider, "catalogue.json", catalogue);
    Json::Value backup = provider.ReadJson("backups/host-2.json");
    backup["time"] = 1766880000;
    WriteJson(provider, "backups/host-2.json", backup);
    // The new customer's volume gets another name, so that the folder tells the two apart: disk2
    // is his own, and disk1 could only be left from the customer before him.
    fs::rename(provider.Path("backups/host-2/disk1"), provider.Path("backups/host-2/disk2"));
    EXPECT_EQ(mount()["result"]["pathes"][0], provider.Path("mounts/101/1766880000/disk2"));
    EXPECT_FALSE(fs::exists(provider.Path("mounts/101/1766880000/disk1")));
}

TEST(Mounts, GoWhenTheirContainersNumberIsAnothers) {
    Provider provider;
    const fs::path folder = provider.Path("mounts/101/1766880000/disk1");
    EXPECT_TRUE(
        provider.Ask("mount", R"({"recoveryPoint": 1766880000})", "101")["result"].isObject());
    provider.agent.Stop(SIGTERM);
    // The change is made while the agent is down, so it can't see it happen. It has to find at its
    // start that the mount belongs to somebody else.
    provider.Write("containers.list", "101 {a1b2c3d4-1020-4102-8102-000000000102}\n");
    // No request follows. The start alone must clear the folder, and the loop below is the check,
    // as it ends when the folder is gone.
    provider.StartAgent();
    while (fs::exists(folder)) std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

// They go only when the container is known to have gone.
TEST(Mounts, GoWithTheirContainer) {
    Provider provider;
    const std::string tool = "lib/Tessarine/vzlist";
    const fs::path folder = provider.Path("mounts/101/1766880000/disk1");
    EXPECT_TRUE(
        provider.Ask("mount", R"({"recoveryPoint": 1766880000})", "101")["result"].isObject());
    // The log is removed between the stop and the start, so that the failures counted later are
    // those of the new run.
    const auto restart = [&](const std::string& new_list) {
        provider.agent.Stop(SIGTERM);
        provider.Write(tool, new_list);
        fs::remove(provider.Path("agent.log"));
        provider.StartAgent();
    };
    // A list that can't be had says nothing about the container, so its mount has to stay.
    restart("#!/bin/sh\nexit 1\n");
    // Gives 0, 1 or 2, where 2 means two or more. The second search starts one character behind
    // the first find, or it would find the same place again.
    const auto count_failures = [&] {
        const std::string log = provider.ReadText("agent.log"), failure = "error in vzlist";
        const size_t first = log.find(failure);
        return first == log.npos ? 0 : log.find(failure, first + 1) == log.npos ? 1 : 2;
    };
    while (count_failures() < 2)  // one for the exchange folders, one for the mounts
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // This is worth checking only after both failures are logged. Earlier, the folder might be
    // there just because the agent had not looked yet.
    EXPECT_TRUE(fs::exists(folder));
    // Now the tool succeeds and container 101 isn't in its output, which is the proof that the
    // container has gone.
    restart("#!/bin/sh\necho ROOT; echo /\n");
    while (fs::exists(folder)) std::this_thread::sleep_for(std::chrono::milliseconds(10));
}

TEST(Mounts, AreWholeOrMadeAnew) {
    Provider provider;
    // Each backup gets a second volume, so that a mount can be there by half.
    for (const char* backup : {"host-1", "container-1"})
        fs::copy(provider.Path("backups/" + std::string(backup) + "/disk1"),
                 provider.Path("backups/" + std::string(backup) + "/disk2"),
                 fs::copy_options::recursive);
    const struct {
        const char *container, *point;
        std::string folder;
    } mounts[] = {{"", R"({"recoveryPoint": 1766448000})", "mounts/0/1766448000/"},
                  {"101", R"({"recoveryPoint": 1766880000})", "mounts/101/1766880000/"}};
    // A refusal has no result, and a missing value has size 0 in JsonCpp. So 0 stands for an
    // error, 1 would be half a mount, and 2 is a whole one.
    const auto count = [&](const auto& mount) {
        return provider.Ask("mount", mount.point, mount.container)["result"]["pathes"].size();
    };
    for (const auto& mount : mounts) {
        const std::string busy = mount.folder + "disk1/busy";
        EXPECT_EQ(count(mount), 2u);
        // A file inside the mounted volume keeps it from being unmounted, as a process working
        // there would.
        provider.Write(busy, "");
        const auto unmount = [&] { return provider.Ask("unmount", mount.point, mount.container); };
        EXPECT_TRUE(unmount()["error"].isObject());
        // The failed unmount may have taken disk2 already. What is left must not be passed off as
        // the backup, and it can't be made anew while disk1 is held, so the answer is an error.
        EXPECT_EQ(count(mount), 0u) << "in use";
        fs::remove(provider.Path(busy));
        EXPECT_EQ(count(mount), 2u);
        // Both mounts are held again, this time for the stop.
        provider.Write(busy, "");
    }
    // The stop unmounts those of the machine, where it can. The others stay.
    provider.agent.Stop(SIGTERM);
    // The files go while the agent is down. The next start then meets the machine's mount with
    // disk1 alone and the container's with both volumes, and must answer with two folders for
    // each.
    for (const auto& mount : mounts) fs::remove(provider.Path(mount.folder + "disk1/busy"));
    EXPECT_FALSE(fs::exists(provider.Path(mounts[0].folder + "disk2")));
    EXPECT_TRUE(fs::exists(provider.Path(mounts[1].folder + "disk2")));
    provider.StartAgent();
    for (const auto& mount : mounts) EXPECT_EQ(count(mount), 2u);
}

TEST(Mounts, LeaveNothingWhenTheToolFails) {
    Provider provider;
    const std::string tool = "lib/Tessarine/zelvamnt";
    fs::rename(provider.Path(tool), provider.Path(tool + ".real"));
    // The real tool does its work first and then the script reports a failure, so there is a
    // mounted volume that the agent has to remove after the error.
    provider.Write(tool, "#!/bin/sh\n\"$0.real\" \"$@\"\nexit 1\n");
    // The rename took the executable file away, and the script is a new one, which needs the right
    // to run.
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
    // At its first run the script lets the real tool mount both volumes, removes one, leaves its
    // mark and sleeps, which freezes the mount at half. Later runs see the mark and end at once,
    // so the mount after the restart can succeed.
    provider.Write("lib/Tessarine/zelvamnt", R"(#!/bin/sh
"$0.real" "$@" && cd "$AGENT_DATA" || exit
[ -e begun ] || { rm -r mounts/101/*/disk2; touch begun; sleep 60; }
)");
    const char kPoint[] = R"({"recoveryPoint": 1766880000})";
    provider.Ask("mount", kPoint, "101", 0);
    while (!fs::exists(provider.Path("begun")))
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // SIGKILL gives the agent no chance to tidy up or to note anything, unlike the SIGTERM of the
    // other tests.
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
    // In turn the row names the backup in both fields, in the ID alone, and in neither. In the
    // last case the agent has to find out by itself that the second backup of the archive is
    // meant.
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
        // Otherwise the next row would be answered from the mount of this one, without being
        // looked up.
        ask("unmountAll");
        // The archive is there, but it holds nothing of container 101, which must not get the
        // backup of its neighbour.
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
    // The server has to be given the one backup, whichever way the row was written. The archive's
    // address alone would leave open which of its backups is restored.
    for (const Json::Value& recovery : provider.ReadJson("server/recoveries.json"))
        EXPECT_EQ(recovery["backupId"], backup);
}

// One backup can hold several machines and containers.
TEST(Mounts, OfContainersShowNobodyElsesFiles) {
    Provider provider;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    const Json::Value alone = catalogue;
    // The backup of container 101 now holds container 102 as well. Its files can't be given to
    // either of them alone, so each method refuses it, by time and by address.
    catalogue[5]["Attributes"]["Instances"].append("A1B2C3D4-1020-4102-8102-000000000102");
    WriteJson(provider, "catalogue.json", catalogue);
    const char kPoint[] = R"({"recoveryPoint": 1766880000})";
    const char kUri[] = R"({"sliceURI": "/backups/hostdeck-101-2.qxfx/6"})";
    for (const char* method : {"mount", "getPanelMetaData", "recoverMachine"})
        for (const char* backup : {kPoint, kUri})
            EXPECT_EQ(provider.Ask(method, backup, "101")["error"]["code"], -32003) << method;
    EXPECT_EQ(provider.Ask("getRecoveryPoints", "{}", "101")["result"]["recoveryPoints"].size(),
              1u);

    // Another container's backup of the same second in the same archive comes before it there.
    WriteJson(provider, "catalogue.json", alone);
    Json::Value backup = provider.ReadJson("backups/container-1.json");
    // Backup 5 has the same second as backup 6 and lies before it in the same archive, but has no
    // row in the catalogue.
    backup["uri"] = "/backups/hostdeck-101-2.qxfx/5";
    WriteJson(provider, "backups/another.json", backup);
    fs::copy(provider.Path("backups/host-1"), provider.Path("backups/another"),
             fs::copy_options::recursive);
    // Gives an empty text when there was no error, which is how success is checked below.
    const auto get_refusal = [&](const char* method, const char* backup) {
        return provider.Ask(method, backup, "101")["error"]["message"].asString();
    };
    for (const char* backup : {kPoint, kUri}) {
        // The mount is refused even by the exact address, as the two share their second. Restoring
        // and reading the panel's data name one backup, so they can still tell 6 from 5.
        EXPECT_TRUE(get_refusal("mount", backup).starts_with("The archive has several backups"));
        EXPECT_EQ(get_refusal("recoverMachine", backup), "");
        EXPECT_NE(
            provider.Ask("getPanelMetaData", backup, "101")["result"]["metadata"].asString().find(
                "carol"),
            std::string::npos);
    }
    // The address ends in a zero character behind the archive's name. The recovery must still go
    // to the customer's own backup, which the loop over the recoveries checks.
    const char kCutUri[] = R"({"sliceURI": "/backups/hostdeck-101-2.qxfx\u0000"})";
    EXPECT_EQ(get_refusal("recoverMachine", kCutUri), "");
    for (const Json::Value& recovery : provider.ReadJson("server/recoveries.json"))
        EXPECT_EQ(recovery["backupId"], "/backups/hostdeck-101-2.qxfx/6");
    catalogue = alone;
    // With the archive alone in both fields, nothing tells backup 6 from backup 5 any more, so
    // even restoring has to be refused.
    for (const char* name : {"ID", "SliceUri"})
        catalogue[5]["Attributes"][name] = "/backups/hostdeck-101-2.qxfx";
    WriteJson(provider, "catalogue.json", catalogue);
    EXPECT_TRUE(
        get_refusal("recoverMachine", kPoint).starts_with("The archive has several backups"));

    // His own is lost, and the other one alone has this second.
    WriteJson(provider, "catalogue.json", alone);
    fs::remove(provider.Path("backups/container-1.json"));
    for (const char* backup : {kPoint, kUri})
        EXPECT_EQ(provider.Ask("mount", backup, "101")["error"]["code"], -32003);
}

// Of one second the machine has a backup of another plan in an archive of its own, which comes
// first in the catalogue, one that was lost, and its copy.
TEST(Mounts, TakeTheBackupOfTheSameTimeThatOpens) {
    Provider provider;
    const int64_t time = 1766448000;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    Json::Value rows(Json::arrayValue);
    // Row 1 comes first, then 0 and 2, each changed in its copy inside the new array, as append
    // returns a reference to it. The rest of the catalogue follows unchanged below.
    for (const int index : {1, 0, 2})
        rows.append(catalogue[index])["Attributes"]["CreationTime:i64"] = Json::Int64{time};
    rows[0]["Attributes"]["Archive.Settings"]["Attributes"][0]["second"] = "another plan";
    rows[0]["Attributes"]["ID"] = rows[0]["Attributes"]["SliceUri"] = "/backups/other.qxfx/2";
    rows[0]["Attributes"]["MetaInformation"][0]["second"] = "/backups/other.qxfx";
    for (int index = 3; index < int(catalogue.size()); ++index) rows.append(catalogue[index]);
    WriteJson(provider, "catalogue.json", rows);
    for (const char* name : {"host-2", "host-3-locked"}) {
        const std::string file = "backups/" + std::string(name) + ".json";
        Json::Value backup = provider.ReadJson(file);
        backup["time"] = Json::Int64{time};
        // The backup list has to agree with the catalogue's first row, which now lies in the other
        // archive.
        if (name == std::string("host-2")) {
            backup["uri"] = "/backups/other.qxfx/2";
            backup["stream"] = "/backups/other.qxfx";
        }
        WriteJson(provider, file, backup);
    }
    const std::string point = R"({"recoveryPoint": )" + std::to_string(time) + '}';
    // The page's first line names the number of the backup, so the tests below see which one was
    // opened, and not just that one was.
    const auto mount = [&](const std::string& backup) {
        const Json::Value folder = provider.Ask("mount", backup)["result"]["pathes"][0];
        std::string page;
        std::getline(std::ifstream(folder.asString() + "/home/bob/public_html/index.html"), page);
        return page;
    };
    // Backup 2 comes first in the catalogue, but 1 is preferred to it. Once 1 is lost, its copy 3
    // is taken, and still not 2.
    EXPECT_EQ(mount(point), "The site of bob, backup 1");
    provider.Ask("unmountAll");
    fs::remove(provider.Path("backups/host-1.json"));
    EXPECT_EQ(mount(point), "The site of bob, backup 3");
    EXPECT_TRUE(provider.Ask("getPanelMetaData", point)["result"].isObject());
    EXPECT_TRUE(provider.Ask("recoverMachine", point)["result"].isObject());
    const Json::Value recoveries = provider.ReadJson("server/recoveries.json");
    // The restore has to follow the same choice as the mount and name the copy, not the lost
    // backup.
    EXPECT_EQ((*recoveries.begin())["backupId"], "/locked/hostdeck-1.qxfx/3");

    provider.Ask("unmountAll");
    const char kOther[] = R"({"sliceURI": "/backups/other.qxfx/2"})";
    EXPECT_EQ(mount(kOther), "The site of bob, backup 2");
    // Backup 2 is mounted at this point already, so it is the answer, although 3 would be chosen
    // if nothing were mounted.
    EXPECT_EQ(mount(point), "The site of bob, backup 2") << "it is one of those with this time";

    // That of the other plan is there to look at, but may not overwrite the machine.
    provider.Ask("unmountAll");
    fs::remove(provider.Path("backups/host-3-locked.json"));
    EXPECT_EQ(mount(point), "The site of bob, backup 2");
    EXPECT_EQ(provider.Ask("recoverMachine", point)["error"]["code"], -32003);
}

// A container has one of the same second in the archive of the machine, as members of a plan do.
TEST(Mounts, OfTheMachineShowNoCustomersFilesAsItsOwn) {
    Provider provider;
    const char kArchive[] = "/backups/hostdeck-1.qxfx", kBackup[] = "/backups/hostdeck-1.qxfx/6";
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    Json::Value& row = catalogue[5]["Attributes"];
    // The container's backup moves to the archive and the second of the machine's backup 1.
    // Looking by time in this archive now finds two, one of them a customer's.
    row["CreationTime:i64"] = 1766448000;
    row["ID"] = row["SliceUri"] = kBackup;
    row["MetaInformation"][0]["second"] = kArchive;
    WriteJson(provider, "catalogue.json", catalogue);
    Json::Value backup = provider.ReadJson("backups/container-1.json");
    backup["time"] = 1766448000;
    backup["uri"] = kBackup;
    backup["stream"] = kArchive;
    WriteJson(provider, "backups/container-1.json", backup);

    const char kPoint[] = R"({"recoveryPoint": 1766448000})";
    const char kUri[] = R"({"sliceURI": "/backups/hostdeck-1.qxfx/1"})";
    for (const char* container : {"", "101"})
        EXPECT_EQ(provider.Ask("mount", kPoint, container)["error"]["code"], -32003);
    // Even the exact address doesn't help a mount here, while the methods below can work with the
    // one backup.
    EXPECT_EQ(provider.Ask("mount", kUri)["error"]["code"], -32003);
    for (const char* method : {"getPanelMetaData", "recoverMachine"})
        EXPECT_TRUE(provider.Ask(method, kPoint)["result"].isObject()) << method;
    // With a catalogue that can't be read or has no rows, the customer's backup is known from the
    // backup list alone. That has to be enough for the refusal.
    for (const char* unknown : {"[", "[]"}) {
        provider.Write("catalogue.json", unknown);
        EXPECT_EQ(provider.Ask("mount", kUri)["error"]["code"], -32003) << "by the agent's list";
    }
}

// As when its location is known by two addresses.
TEST(Mounts, TakeABackupThatTheCatalogueHasTwiceForOne) {
    Provider provider;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    Json::Value copy = catalogue[0];
    Json::Value& row = copy["Attributes"];
    // The copy differs from its original just in how the address is written. Taken for a second
    // backup of the same time, it would make the mount ambiguous.
    row["ID"] = row["SliceUri"] = "file:///backups/hostdeck-1.qxfx/1";
    row["MetaInformation"][0]["second"] = "file:///backups/hostdeck-1.qxfx";
    catalogue.append(copy);
    WriteJson(provider, "catalogue.json", catalogue);
    for (const char* backup :
         {R"({"recoveryPoint": 1766448000})", R"({"sliceURI": "/backups/hostdeck-1.qxfx/1"})"}) {
        EXPECT_TRUE(provider.Ask("mount", backup)["result"].isObject()) << backup;
        // The second request must open the backup by itself and not find the mount of the first.
        provider.Ask("unmountAll");
    }
}

// The archive has two paths. The agent knows one of them.
TEST(Mounts, OpenTheBackupOfTheRightCustomer) {
    Provider provider;
    provider.Write("backups/host-2/disk1/home/metadata.json", "own");
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    Json::Value& row = catalogue[1]["Attributes"];
    row["Instances"][0] = "A1B2C3D4-1020-4102-8102-000000000102";
    const Json::Value archive = "/backups/hostdeck-1.qxfx", backup = "/backups/hostdeck-1.qxfx/2";
    const Json::Value other = "/mnt/backups/hostdeck-1.qxfx";
    const struct {
        Json::Value stream, id, uri;
    } rows[] = {{other, archive, archive},
                {other, archive, ""},
                {other, backup, archive},
                {other, archive, backup},
                {archive, other, backup}};
    Json::Value another = provider.ReadJson("backups/host-1.json");
    for (const auto& [stream, id, uri] : rows) {
        // The time of host-1 is not set back afterwards, so from here on two backups of the
        // archive share the second. The rows that name no backup must therefore stand first in the
        // table: they can be resolved only while the second is unique. The last three each name
        // backup 2 in one field.
        if (id == backup || uri == backup) {  // which tells it from others of that second
            another["time"] = 1766534400;
            WriteJson(provider, "backups/host-1.json", another);
        }
        row["MetaInformation"][0]["second"] = stream;
        row["ID"] = id;
        row["SliceUri"] = uri;
        WriteJson(provider, "catalogue.json", catalogue);
        const auto ask = [&](const char* method) {
            return provider.Ask(method, R"({"recoveryPoint": 1766534400})", "102")["result"];
        };
        EXPECT_EQ(ask("getPanelMetaData")["metadata"], "own");
        EXPECT_TRUE(ask("recoverMachine").isObject());
    }
    for (const Json::Value& recovery : provider.ReadJson("server/recoveries.json"))
        EXPECT_EQ(recovery["backupId"], backup);
}

// Its address may name no computer. Once it is mounted, the tool needs no new certificate.
TEST(Mounts, OfOnlineBackupsNeedNoLogonAndAskTheServerOnce) {
    Provider provider;
    const std::string archive = "avfs:/online?account=web&stream=host";
    const std::string uri = archive + "&slice_offset=5";
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    Json::Value& row = catalogue[4]["Attributes"];
    row["Instances"][0] = "A1B2C3D4-1020-4102-8102-000000000102";
    row["ID"] = row["SliceUri"] = uri;
    row["MetaInformation"][0]["second"] = archive;
    WriteJson(provider, "catalogue.json", catalogue);
    Json::Value backup = provider.ReadJson("backups/host-5-online.json");
    backup["uri"] = uri;
    backup["stream"] = archive;
    backup["mountPath"] = "//host";
    WriteJson(provider, "backups/host-5-online.json", backup);

    // A container's mount outlives the stop, so in the second round a new agent finds the backup
    // already mounted.
    for (int i = 0; i < 2; ++i) {
        const Json::Value answer = provider.Ask("mount", "{\"sliceURI\": \"" + uri + "\"}", "102");
        EXPECT_TRUE(answer["result"].isObject()) << answer;
        provider.agent.Stop(SIGTERM);
        provider.StartAgent();
    }
    const std::string log = provider.ReadText("server/requests.log"), request = "cloud/archives";
    EXPECT_NE(log.find(request), log.npos);
    // The first and the last place of the request in the log are the same, so it was sent once in
    // the two rounds.
    EXPECT_EQ(log.find(request), log.rfind(request));
}

// The mount tool and the server can open what the agent can't list.
TEST(Mounts, OfTheMachineNeedNoListing) {
    Provider provider;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    Json::Value copy = catalogue[3];  // on a share
    copy["Attributes"]["CreationTime:i64"] = 1766534400;
    catalogue.append(copy);
    WriteJson(provider, "catalogue.json", catalogue);
    // A description that breaks off spoils the agent's listing of the backups. The machine's
    // requests must do without it.
    provider.Write("backups/unreadable.json", "{");
    for (const char* point :
         {R"({"recoveryPoint": 1766448000})", R"({"recoveryPoint": 1766534400})"})
        for (const char* method : {"mount", "recoverMachine"})
            EXPECT_TRUE(provider.Ask(method, point)["result"].isObject()) << method << point;
    // For a container the listing is what shows whose backups lie in an archive, so without it the
    // request is refused.
    EXPECT_EQ(provider.Ask("mount", R"({"recoveryPoint": 1766880000})", "101")["error"]["code"],
              -32003);
}

TEST(Mounts, ByAnAddressNeedNoCatalogue) {
    Provider provider;
    // The catalogue can't be parsed. The address says all that the machine's own requests need.
    provider.Write("catalogue.json", "[");
    for (const char* method : {"mount", "getPanelMetaData", "recoverMachine"})
        EXPECT_TRUE(provider.Ask(method, R"({"sliceURI": "/backups/hostdeck-1.qxfx/1"})")["result"]
                        .isObject())
            << method;
}

// Whoever has mounted it knew the password, but the next one may not. The agent is asked once.
TEST(Mounts, OpenNoLockedBackupWithoutItsPassword) {
    Provider provider;
    Json::Value backup = provider.ReadJson("backups/container-1.json");
    backup["password"] = "typed secret";
    WriteJson(provider, "backups/container-1.json", backup);
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    catalogue[5]["Attributes"]["Archive.Settings"]["ProtectedByPassword"] = true;
    WriteJson(provider, "catalogue.json", catalogue);
    // The line ties the password to the plan, so the agent can find it when the customer asks by
    // time.
    provider.Write("profiles", provider.ReadText("profiles") +
                                   "5D0F3A86-2B7C-4E19-A3D8-6C9B1E4F7A20\t6\tplan_id:"
                                   "00000002-BBBB-4BBB-8BBB-BBBBBBBBBBBB\t\ttyped secret\n");
    const auto mount = [&](const std::string& parameters) {
        return provider.Ask("mount", '{' + parameters + '}', "101");
    };
    const std::string kUri = R"("sliceURI": "/backups/hostdeck-101-2.qxfx/6")";
    const std::string kPoint = R"("recoveryPoint": 1766880000)";
    EXPECT_TRUE(mount(kPoint)["result"].isObject());
    const auto count = [&](const std::string& text) {
        const std::string log = provider.ReadText("agent.log");
        int found = 0;
        for (size_t at = 0; (at = log.find(text, at)) != log.npos; ++at) ++found;
        return found;
    };
    // The password is looked up once and the backup is tried once, with no second round for the
    // same mount.
    EXPECT_EQ(count("Hostdeck: try to read the slice"), 1);
    EXPECT_EQ(count("ResolveCredentialsForSlice plan="), 1);
    // The backup is mounted in both permitted ways, by the time with the stored password and by
    // the address with a typed one. After either, the bare address is still refused, though the
    // folder is there, and the time still works.
    for (const std::string& mounted : {kPoint, kUri + R"(, "password": "typed secret")"}) {
        provider.Ask("unmountAll", "{}", "101");
        EXPECT_TRUE(mount(mounted)["result"].isObject());
        EXPECT_EQ(mount(kUri)["error"]["code"], -32003);
        EXPECT_TRUE(mount(kPoint)["result"].isObject());
    }
}

// The agent has forgotten the plan that made it. A share's logon may lie with an outer location,
// and for the whole machine; the owner of another plan has one that opens less.
TEST(Mounts, FindTheirOwnSecrets) {
    Provider provider;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    const std::string plan = "00000009-BBBB-4BBB-8BBB-BBBBBBBBBBBB";
    catalogue[2]["Attributes"]["Archive.Settings"]["Attributes"][0]["second"] = plan;
    Json::Value inner;
    inner["^Is"] = "DMS::BackupLocation";
    inner["ID.StorageUri"] = "//nas/backups/hostdeck-1.qxfx";
    catalogue.append(inner);
    const std::string owner = "5D0F3A86-2B7C-4E19-A3D8-6C9B1E4F7A20",
                      other = "5D0F3A86-2B7C-4E19-A3D8-6C9B1E4F7A21";
    Json::Value& others = catalogue.append(Json::objectValue);
    others["^Is"] = "Vuva::Dto::ProtectionPlan";
    others["OwnerID:guid"] = other;
    WriteJson(provider, "catalogue.json", catalogue);
    std::string profiles = provider.ReadText("profiles");
    // Both plan identifiers have the same length, so the size of the new one also cuts out the old
    // one. The password's line now belongs to a plan that has no entry of its own in the
    // catalogue.
    profiles.replace(profiles.find("00000001-BBBB-4BBB-8BBB-BBBBBBBBBBBB"), plan.size(), plan);
    profiles.replace(profiles.find(owner + "\t5"), owner.size(), "system");
    // Two wrong choices are added: a general password of the machine, which is not that of the
    // archive, and a guest's logon of another owner to the same share. The mounts succeed if the
    // agent gets past both.
    provider.Write("profiles", profiles + "system\t6\t_any_archive_\t\tof the machine\n" + other +
                                   "\t5\t//nas/backups\tguest\t\n");
    for (const char* point : {"1766620800", "1766707200"})  // locked, on a share
        EXPECT_TRUE(
            provider.Ask("mount", R"({"recoveryPoint": )" + std::string(point) + '}')["result"]
                .isObject())
            << point;
}

// Nor does any plan name the machine.
TEST(Mounts, FindThePasswordOfABackupWithoutAPlan) {
    Provider provider;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    // Neither the backup's row nor, after the loop, the sources of a plan lead to the password. It
    // has to be found among the stored ones without that help.
    catalogue[2]["Attributes"]["Archive.Settings"]["Attributes"] = Json::arrayValue;
    for (Json::Value& row : catalogue)
        if (row["^Is"] == "Vuva::Dto::ProtectionPlan") row["__cache.Sources"] = Json::arrayValue;
    WriteJson(provider, "catalogue.json", catalogue);
    EXPECT_TRUE(provider.Ask("mount", R"({"recoveryPoint": 1766620800})")["result"].isObject());
}

// The catalogue may write each address in its own way.
TEST(Mounts, ReachEverybodyUnderTheNameThatHeKnows) {
    Provider provider;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    // Just the SliceUri changes. The ID keeps its old spelling, and that is the name the server
    // has to be given.
    for (const int row : {0, 5}) {
        Json::Value& uri = catalogue[row]["Attributes"]["SliceUri"];
        uri = "file://" + uri.asString();
    }
    Json::Value& online = catalogue[4]["Attributes"]["SliceUri"];
    online = online.asString() + "&more=1";
    WriteJson(provider, "catalogue.json", catalogue);
    const std::pair<const char*, const char*> backups[] = {
        {"", R"({"recoveryPoint": 1766448000})"}, {"101", R"({"recoveryPoint": 1766880000})"}};
    for (const auto& [container, point] : backups)
        for (const char* method : {"mount", "getPanelMetaData", "recoverMachine"})
            EXPECT_TRUE(provider.Ask(method, point, container)["result"].isObject())
                << method << point;
    provider.Ask("recoverMachine", R"({"recoveryPoint": 1766793600})");
    std::set<std::string> ids;
    for (const Json::Value& recovery : provider.ReadJson("server/recoveries.json"))
        ids.insert(recovery["backupId"].asString());
    // The set drops repeated recoveries and compares the rest with the IDs as the catalogue has
    // them. An address in the changed spelling would show up as a member too many. The online
    // recovery, whose answer isn't looked at above, is checked here as well.
    EXPECT_EQ(ids, (std::set<std::string>{catalogue[0]["Attributes"]["ID"].asString(),
                                          catalogue[4]["Attributes"]["ID"].asString(),
                                          catalogue[5]["Attributes"]["ID"].asString()}));

    // The share's archive is written with a scheme here, while the request names it without one.
    // Both must lead to the same backup and the same logon.
    catalogue[3]["Attributes"]["MetaInformation"][0]["second"] =
        "smb://nas/backups/hostdeck-1.qxfx";
    WriteJson(provider, "catalogue.json", catalogue);
    for (const char* backup :
         {R"({"sliceURI": "//nas/backups/hostdeck-1.qxfx/4"})", R"({"recoveryPoint": 1766707200})"})
        EXPECT_TRUE(provider.Ask("mount", backup)["result"].isObject()) << backup;
}

// The password's plan isn't today's, and has another owner. Nor may a local backup wait for the
// server's certificates.
TEST(Mounts, NeedNoServer) {
    Provider provider;
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    const std::string plan = "00000003-BBBB-4BBB-8BBB-BBBBBBBBBBBB";
    const std::string owner = "5D0F3A86-2B7C-4E19-A3D8-6C9B1E4F7A21";
    catalogue[2]["Attributes"]["Archive.Settings"]["Attributes"][0]["second"] = plan;
    // The plan that made the backup is there, but with an owner of its own, under whom the
    // password is stored below.
    Json::Value& old = catalogue.append(Json::objectValue);
    old["^Is"] = "Vuva::Dto::ProtectionPlan";
    old["ID:guid"] = plan;
    old["OwnerID:guid"] = owner;
    WriteJson(provider, "catalogue.json", catalogue);
    std::string profiles = provider.ReadText("profiles");
    // The search starts before the final line break, so it finds the break ahead of the last line.
    // Of "a\nb\n" it leaves "a\n".
    profiles.erase(profiles.rfind('\n', profiles.size() - 2) + 1);  // the password's line
    provider.Write("profiles", profiles + owner + "\t6\tplan_id:" + plan + "\t\tarchive secret\n");
    // Answered before the server is paused, so that the agent is known to be at work by then.
    EXPECT_TRUE(provider.Ask("getRecoveryPoints")["result"].isObject());
    provider.server.Pause();
    for (const char* point : {"1766448000", "1766620800", "1766707200"})  // local, locked, a share
        EXPECT_TRUE(
            provider
                .Ask("mount", R"({"recoveryPoint": )" + std::string(point) + '}', "", 40)["result"]
                .isObject())
            << point;
}

}  // namespace
