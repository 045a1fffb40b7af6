#include <gmock/gmock.h>

#include <boost/algorithm/string/replace.hpp>

#include "support/provider.h"

// Requests of panels and their answers, through the running agent.
namespace {

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

constexpr char kHost[] = "", kWithBackups[] = "101", kWithout[] = "102";
constexpr char kNoMetadata[] = "-32003 The backup contains no cPanel data.";

// The result, or the error's code and message. "DATA" stands for the provider's folder.
std::string Ask(Provider& provider, const char* container, const char* method,
                const std::string& parameters = "{}") {
    const Json::Value response = provider.Ask(method, parameters, container);
    Json::StreamWriterBuilder builder;
    builder["indentation"] = "";
    const Json::Value& error = response["error"];
    std::string answer = error.isNull()
                             ? Json::writeString(builder, response["result"])
                             : error["code"].asString() + ' ' + error["message"].asString();
    if (const size_t data = answer.find(provider.Path()); data != answer.npos)
        answer.replace(data, provider.Path().size(), "DATA");
    return answer;
}

class RequestsTest : public testing::Test {
protected:
    struct Call {
        const char* container;
        const char* method;
        std::string parameters;
        std::string answer;  // its beginning
    };
    void Try(const std::vector<Call>& calls) {
        for (const auto& [container, method, parameters, answer] : calls)
            EXPECT_THAT(Ask(provider, container, method, parameters), StartsWith(answer))
                << method << ' ' << parameters << ' ' << container;
    }

    // Whatever was asked, and however it failed.
    void TearDown() override {
        const std::string log = provider.ReadText("agent.log");
        for (const char* secret : {"archive secret", "share secret", "client secret",
                                   "agent secret", "console token", "typed secret", "#ott="})
            EXPECT_THAT(log, Not(HasSubstr(secret)));
    }

    Provider provider;
};

TEST_F(RequestsTest, AreAnswered) {
    Try({
        {kHost, "getInstanceInfo", "{}", R"({"id":"0C0A1B5E-9D2F-4E63-8A77-5F1E2D3C4B5A"})"},
        {kWithBackups, "getInstanceInfo", "{}", R"({"id":"A1B2C3D4-1010-4101-8101-000000000101"})"},
        {kHost, "getPermissions", "{}", R"({"backup":{"configure":true,"run":true}})"},

        {kHost, "getRecoveryPoints", "{}",
         R"({"locations":[{"id":"//nas/backups","name":"//nas/backups",)"
         R"("recoveryPoints":[1766707200],"type":"unknown"},{"id":"/backups",)"},
        {kWithBackups, "getRecoveryPoints", "{}",
         R"({"locations":[{"id":"/backups","name":"/backups",)"
         R"("recoveryPoints":[1766880000,1766966400],"type":"local_folder"}],)"
         R"("recoveryPoints":[1766880000,1766966400]})"},
        {kWithout, "getRecoveryPoints", "{}", "-32000 Plan not found for resource vm.A1B2C3D4"},

        {kHost, "getBackupInfo", "{}",
         R"({"backupProgress":null,"isEnabled":true,"lastBackup":1766966400,)"
         R"("name":"web1.example.com","nextBackup":1767052800,"status":0})"},
        {kWithBackups, "getBackupInfo", "{}", R"({"backupProgress":42,"isEnabled":true,)"},
        {kWithout, "getBackupInfo", "{}", R"({"backupProgress":null,"isEnabled":false,)"},
        {kWithBackups, "getBackupProgress", "{}", R"({"backupProgress":42})"},
        {kHost, "getBackupPlanInfo", "{}",
         R"({"cleanup":{"keep":7},"encryption":{"value":{"usePassword":false}},)"
         R"("id":"00000001-AAAA-4AAA-8AAA-AAAAAAAAAAAA","name":"hostdeck",)"
         R"("schedule":{"days":"daily","time":"01:00"}})"},
        {kWithout, "getBackupPlanInfo", "{}", "-32000 Plan not found"},
        {kHost, "getCloudArchivesTotalSize", "{}", R"({"cloudArchivesTotalSize":5000000000})"},

        {kHost, "getBackupConsoleSsoUrl", "{}",
         R"({"url":"https://localhost/api/2/idp/external-login#ott=)"},
        {kHost, "getCloudGroupInfo", "{}",
         R"({"privileges":{"backup":true},"usage":{"storage":5000000000}})"},
        {kHost, "setCloudUserInfo", R"({"lastname": "New"})", "{}"},
        {kHost, "getCloudUserInfo", "{}",
         R"({"email":"provider@example.com","firstname":"Pat","lastname":"New",)"},
        {kWithBackups, "getBackupConsoleSsoUrl", "{}", "-32005 GETBACKUPCONSOLESSOURL forbidden"},
        {kWithBackups, "getCloudGroupInfo", "{}", "-32005 GETCLOUDGROUPINFO forbidden"},
        {kWithBackups, "getCloudUserInfo", "{}", "-32005 GETCLOUDUSERINFO forbidden"},
        {kWithBackups, "setCloudUserInfo", "{}", "-32005 SETCLOUDUSERINFO forbidden"},

        {kHost, "runBackup", "{}", "{}"},
        {kWithout, "runBackup", "{}", "-32000 Plan not found"},
        {kHost, "noSuchMethod", "{}", "-32601 Value \"method\"  is undefined."},
    });
}

TEST_F(RequestsTest, OpenBackups) {
    const std::string kLocked = R"({"sliceURI": "/locked/hostdeck-1.qxfx/3", "password": )";
    const std::string kOwn = R"({"sliceURI": "/backups/hostdeck-101-2.qxfx/6"})";
    const std::string kOfHost = R"({"sliceURI": "/backups/hostdeck-1.qxfx/2"})";
    const char kMetadataOfHost[] =
        R"({"metadata":"{\"panel\": \"cPanel\", \"accounts\": [\"alice\", \"bob\"]}"})";
    Try({
        {kHost, "mount", R"({"recoveryPoint": 1766448000})",
         R"({"pathes":["DATA/mounts/0/1766448000/disk1"]})"},
        {kHost, "mount", R"({"recoveryPoint": 1766620800})",  // locked
         R"({"pathes":["DATA/mounts/0/1766620800/disk1"]})"},
        {kHost, "mount", R"({"recoveryPoint": 1766707200})",  // on a share
         R"({"pathes":["DATA/mounts/0/1766707200/disk1"]})"},
        {kHost, "mount", R"({"recoveryPoint": 1766793600})",  // online
         R"({"pathes":["DATA/mounts/0/1766793600/disk1"]})"},
        {kHost, "mount", kLocked + R"("typed secret"})", "-32003 The password is wrong."},
        {kHost, "mount", kLocked + R"("archive secret"})", R"({"pathes":["DATA/mounts/0/)"},
        {kHost, "mount", R"({"recoveryPoint": 5})", "-32003 Can not found slice with timestamp 5"},
        {kHost, "mount", R"({"recoveryPoint": "x"})", "-32603 Wrong value of \"recoveryPoint\": "},
        {kHost, "mount", R"({"sliceURI": "/none"})", "-32003 No slices found for URI '/none'"},
        {kHost, "mount", "{}", "-32600 Either tag \"recoveryPoint\" or \"sliceURI\" is absent."},
        {kWithBackups, "mount", kOwn, R"({"pathes":["DATA/mounts/101/1766880000/disk1"]})"},
        {kWithBackups, "mount", kOfHost, "-32003 No slices found for URI '/backups/hostdeck-1"},
        {kWithBackups, "unmount", kOfHost, "-32003 "},

        {kWithBackups, "getPanelMetaData", R"({"recoveryPoint": 1766880000})",
         R"({"metadata":"{\n    \"panel\": \"cPanel\",\n    \"accounts\": [\n        \"carol\")"},
        {kWithBackups, "getPanelMetaData", kOwn, R"({"metadata":")"},
        {kWithBackups, "getPanelMetaData", kOfHost, "-32003 "},
        {kHost, "getPanelMetaData", R"({"recoveryPoint": 1766448000})", kMetadataOfHost},
        {kHost, "getPanelMetaData", R"({"recoveryPoint": 1766620800})", kMetadataOfHost},  // locked
        {kHost, "getPanelMetaData", R"({"recoveryPoint": 1766707200})", kMetadataOfHost},  // shared
        {kHost, "getPanelMetaData", R"({"recoveryPoint": 1766793600})", kMetadataOfHost},  // online
        {kHost, "getPanelMetaData", kOfHost, kMetadataOfHost},
        {kHost, "getPanelMetaData", kLocked + R"("typed secret"})",
         std::string(kNoMetadata) + " Failed to resolve the backup URI. The password is wrong."},
        {kHost, "getPanelMetaData", R"({"sliceURI": "/none"})", kNoMetadata},
        {kHost, "getPanelMetaData", kOwn, kNoMetadata},

        {kHost, "recoverMachine", R"({"recoveryPoint": 1766448000})", "{}"},
        {kHost, "recoverMachine", R"({"recoveryPoint": 1766620800})", "{}"},  // locked
        {kHost, "recoverMachine", R"({"recoveryPoint": 1766707200})", "{}"},  // on a share
        {kWithBackups, "recoverMachine", kOwn, "{}"},
        {kWithBackups, "recoverMachine", kOfHost, "-32003 "},
        {kHost, "recoverMachine", R"({"recoveryPoint": 5})",
         "-32003 Can not recovery because slice with timestamp 5 not found"},
    });
    const auto is_mounted = [&](const std::string& mount) {
        return std::filesystem::exists(provider.Path("mounts/" + mount + "/disk1/home"));
    };
    EXPECT_TRUE(is_mounted("0/1766448000") && is_mounted("101/1766880000"));
    EXPECT_EQ(Ask(provider, kHost, "unmount", R"({"recoveryPoint": 1766448000})"), "{}");
    EXPECT_TRUE(!is_mounted("0/1766448000") && is_mounted("0/1766620800"));
    EXPECT_EQ(Ask(provider, kHost, "unmountAll"), "{}");
    EXPECT_TRUE(!is_mounted("0/1766620800") && is_mounted("101/1766880000"));
}

// The file /home/metadata.json of the machine may be a customer's.
TEST_F(RequestsTest, TakeTheMetadataOfTheMachineFromThePanelAlone) {
    const std::string kPoint = R"({"recoveryPoint": 1766448000})";
    const std::string files = "backups/host-1.applications/8F0372E1-9FED-42C3-8F8D-664FDD223C5E/";
    const std::string metadata = provider.Path(files + "bunch_1_rank_1_meta.sqlite");
    const std::string forge = "sqlite3 " + metadata + " 'UPDATE attributes SET value = zeroblob(";
    ASSERT_EQ(std::system((forge + "(64 << 20) + 1)'").c_str()), 0);
    Try({{kHost, "getPanelMetaData", kPoint,
          "-32603 Cannot read cPanel metadata from the file: It is larger than 64 MiB."}});
    ASSERT_TRUE(std::filesystem::remove(metadata));
    Try({{kHost, "getPanelMetaData", kPoint, "-32603 A SQLite library error"}});
    provider.Write(files + "metadata.sqlite", "damaged");
    Try({{kHost, "getPanelMetaData", kPoint, kNoMetadata}});
    std::filesystem::remove_all(provider.Path("backups/host-1.applications"));
    Try({{kHost, "getPanelMetaData", kPoint, kNoMetadata}});
}

// A link to itself is a volume that can't be read.
TEST_F(RequestsTest, TellMissingMetadataFromAVolumeThatFails) {
    const std::string kPoint = R"({"recoveryPoint": 1766880000})";
    const std::string volumes = provider.Path("backups/container-1/");
    std::filesystem::create_symlink("disk0", volumes + "disk0");
    Try({{kWithBackups, "getPanelMetaData", kPoint, R"({"metadata":")"}});
    ASSERT_TRUE(std::filesystem::remove(volumes + "disk1/home/metadata.json"));
    Try({{kWithBackups, "getPanelMetaData", kPoint, "-32003 "}});
    ASSERT_TRUE(std::filesystem::remove(volumes + "disk0"));
    Try({{kWithBackups, "getPanelMetaData", kPoint, "{}"}});
}

// The tool shows its options, the last of which is the share's password.
TEST_F(RequestsTest, ShowNoPasswordsThatTheMountToolPrints) {
    const std::string kPoint = R"({"recoveryPoint": 1766707200})";
    const auto write_tool = [&](const std::string& text) {
        provider.Write("lib/Tessarine/zelvamnt", "#!/bin/sh\ncat \"$4\"\n" + text);
    };
    write_tool("echo \"Error 0x40014: smb://a:b@nas $(tail -n 1 \"$4\")\"; exit 1\n");
    Try({{kHost, "mount", kPoint, "-32009 smb://<hidden>@nas <hidden>"}});
    write_tool("echo Error 1: ended; printf 'Error 2: %.3s' \"$(tail -n 1 \"$4\")\"; kill -9 $$\n");
    Try({{kHost, "mount", kPoint, "-32603 ended"}});
    write_tool("");
    Try({{kHost, "mount", kPoint, "-32603 Pathes to mounted folders not found."}});
    EXPECT_THAT(Ask(provider, kHost, "mount", kPoint), HasSubstr("--net-password\n<hidden>\n"));
}

TEST_F(RequestsTest, ChangePlans) {
    const auto plan = [](const std::string& plan, const std::string& more = "") {
        return R"({"panelType": "cPanel", "searchByPrePost": false, "isEnabled": true, "plan": )" +
               plan + more + '}';
    };
    const auto count_plans = [&] { return provider.ReadJson("server/plans.json").size(); };
    const std::string encrypted =
        R"({"options": {"archiveProtection": {"value": {"usePassword": true,)"
        R"("password": "typed secret"}}}, "scheme": {"schedule": "weekly"}})";
    Try({
        {kHost, "editBackupPlan", plan(encrypted), "{}"},
        {kHost, "getBackupPlanInfo", "{}",
         R"({"cleanup":{"keep":7},"encryption":{"value":{"usePassword":true}},)"
         R"("id":"00000001-AAAA-4AAA-8AAA-AAAAAAAAAAAA","name":"hostdeck","schedule":"weekly"})"},
        {kHost, "editBackupPlan", plan("{}"), "-32013 No properties passed."},
        {kHost, "configureBackup", plan(R"({"retention": {"keep": 3}})"), "{}"},
        {kHost, "getBackupPlanInfo", "{}", R"({"cleanup":{"keep":3},)"},
        {kWithBackups, "configureBackup",
         plan(R"({"options": {"prePostCommands": {"command": "rm -rf /"}}})"), "-32004 "},
        {kWithBackups, "editBackupPlan", plan(R"({"options": {"preCommand": "x"}})"), "-32004 "},
    });
    EXPECT_EQ(count_plans(), 2u);

    Try({
        {kWithout, "configureAAVBPlan", plan(encrypted), "{}"},
        {kHost, "configureAAVBPlan", plan(encrypted), "{}"},  // beside the plan that it has
        {kHost, "configureBackup", R"({"isEnabled": false, "panelType": "cPanel"})", "{}"},
        {kHost, "getBackupPlanInfo", "{}", "-32000 Plan not found for resource"},
        {kHost, "getBackupInfo", "{}", R"({"backupProgress":null,"isEnabled":false,)"},
    });
    EXPECT_EQ(count_plans(), 4u);
    EXPECT_THAT(provider.ReadText("server/plans.json"), HasSubstr("hostdeck_encrypted"));

    // The switches count at once, and so does the add-on's own; in half a file they count for
    // nothing.
    std::string settings = provider.ReadText("etc/Tessarine.config");
    const auto switch_off = [&](std::initializer_list<const char*> names) {
        for (const char* name : names)
            settings.replace(settings.find("\"Yes\"", settings.find(name)), 5, "\"No\"");
        provider.Write("etc/Tessarine.config", settings);
        std::this_thread::sleep_for(std::chrono::seconds(2));
    };
    provider.Write("etc/Tessarine.config", settings.substr(0, settings.size() / 2));
    for (int i = 0; i < 1000; ++i) {
        if (provider.ReadText("agent.log").find("file is corrupted") != std::string::npos) break;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    Try({{kWithout, "getPermissions", "{}", R"({"backup":{"configure":true,"run":true}})"}});

    switch_off({"EnableBackupForAll", "RunBackupForAll"});
    Try({
        {kHost, "getPermissions", "{}", R"({"backup":{"configure":false,"run":false}})"},
        {kHost, "configureBackup", plan("{}"), "-32004 Permissions denied"},
        {kWithBackups, "editBackupPlan", plan(R"({"scheme": {}})"), "-32004 Permissions denied"},
        {kHost, "runBackup", "{}", "-32004 Permissions denied"},
    });
    switch_off({"EnableHostdeck"});
    EXPECT_THAT(provider.ReadText("agent.log"),
                HasSubstr("Hostdeck: add-on is stopped after update settings from register"));
}

// Each changes its own copy of the plan and saves it whole.
TEST_F(RequestsTest, ChangeAPlanOneAfterTheOther) {
    const auto edit = [&](const std::string& plan) {
        return Ask(provider, kHost, "editBackupPlan",
                   R"({"panelType": "", "searchByPrePost": false, "plan": )" + plan + '}');
    };
    provider.Write("server/faults.json", R"([{"request": "save_plan", "delay": 3}])");
    std::thread other([&] { EXPECT_EQ(edit(R"({"scheme": {"schedule": "weekly"}})"), "{}"); });
    while (provider.ReadText("server/requests.log").find("save_plan") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(edit(R"({"retention": {"keep": 3}})"), "{}");
    other.join();
    const std::string plan = Ask(provider, kHost, "getBackupPlanInfo");
    EXPECT_THAT(plan, HasSubstr(R"("cleanup":{"keep":3})"));
    EXPECT_THAT(plan, HasSubstr(R"("schedule":"weekly")"));
}

TEST_F(RequestsTest, WaitWhileNobodyKnowsTheSettings) {
    const std::string settings = provider.ReadText("etc/Tessarine.config");
    const auto spoil = [&] { provider.Write("etc/Tessarine.config", settings + "<"); };
    const char kMethod[] = "getInstanceInfo", kUnreadable[] = "Cannot read the agent's settings.";
    const auto count_complaints = [&] {
        std::this_thread::sleep_for(std::chrono::seconds(3));
        const std::string log = provider.ReadText("agent.log");
        int found = 0;
        for (size_t at = 0; (at = log.find(kUnreadable, at)) != log.npos; ++at) ++found;
        return found;
    };
    provider.agent.Stop(SIGTERM);
    spoil();
    provider.StartAgent();
    std::thread panel([&] { EXPECT_THAT(Ask(provider, kHost, kMethod), StartsWith("{\"id\"")); });
    while (provider.ReadText("agent.log").find(kUnreadable) == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(count_complaints(), 1);
    provider.Write("etc/Tessarine.config", settings);
    panel.join();

    spoil();
    EXPECT_EQ(Ask(provider, kHost, kMethod), std::string("-32603 ") + kUnreadable);
    EXPECT_EQ(count_complaints(), 3) << "with that of the request";
    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
}

// Editors empty a file before they write it.
TEST_F(RequestsTest, LeaveTheSettingsToTheirEditor) {
    const std::string settings = provider.ReadText("etc/Tessarine.config");
    std::ofstream editor(provider.Path("etc/Tessarine.config"));
    while (provider.ReadText("agent.log").find("Can not read value") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    editor << settings;
    editor.close();
    std::this_thread::sleep_for(std::chrono::seconds(2));
    EXPECT_EQ(provider.ReadText("etc/Tessarine.config"), settings);
}

// Their addresses begin with "//" or "smb://".
TEST_F(RequestsTest, LogOnToShares) {
    for (const char* file :
         {"backups/host-4-share.json", "catalogue.json", "profiles", "server/locked_backups.json"})
        provider.Write(file, boost::replace_all_copy(provider.ReadText(file), "//nas/backups",
                                                     "smb://nas/backups"));
    const std::string kPoint = R"({"recoveryPoint": 1766707200})";
    const std::string kUri = R"({"sliceURI": "smb://nas/backups/hostdeck-1.qxfx/4"})";
    Try({
        {kHost, "getPanelMetaData", kPoint, R"({"metadata":")"},
        {kHost, "recoverMachine", kPoint, "{}"},
        {kHost, "mount", kUri, R"({"pathes":["DATA/mounts/0/1766707200/disk1"]})"},
    });
}

// Container 101 has a backup whose password its plan knows. Then it gets another plan with a
// password, which makes the next one.
TEST_F(RequestsTest, KeepPasswords) {
    const auto write = [&](const std::string& file, const Json::Value& value) {
        provider.Write(file, Json::FastWriter().write(value));
    };
    const auto find_plan = [&] {
        for (const Json::Value& plan : provider.ReadJson("server/plans.json"))
            if (plan["sources"].toStyledString().find("A1B2C3D4-1010") != std::string::npos)
                return plan;
        return Json::Value();
    };
    const std::string kOff = R"({"isEnabled": false})";
    const std::string kOn = R"({"isEnabled": true, "plan": {"options": {)";
    Json::Value backup = provider.ReadJson("backups/container-1.json");
    backup["password"] = "typed secret";
    write("backups/container-1.json", backup);
    provider.Write("profiles", provider.ReadText("profiles") +
                                   "5D0F3A86-2B7C-4E19-A3D8-6C9B1E4F7A20\t6\tplan_id:"
                                   "00000002-BBBB-4BBB-8BBB-BBBBBBBBBBBB\t\ttyped secret\n");
    Try({
        {kWithBackups, "configureBackup", kOff, "{}"},
        {kWithBackups, "configureBackup",
         kOn + R"("archiveProtection": {"value": {"usePassword": true}}}}})", "{}"},
    });
    const Json::Value plan = find_plan();
    EXPECT_EQ(plan["name"], "hostdeck_encrypted");

    Json::Value catalogue = provider.ReadJson("catalogue.json");
    catalogue[5]["Attributes"]["Archive.Settings"]["ProtectedByPassword"] = true;
    catalogue[6]["Attributes"]["MetaInformation"][1]["second"] =
        plan["route"]["stages"][0]["archiveName"].asString() + ".qxfx";
    for (Json::Value& row : catalogue)
        if (row.get("ID:guid", "") == "00000002-BBBB-4BBB-8BBB-BBBBBBBBBBBB")
            row["CentralizedProtectionPlan:guid"] = row["ID:guid"] = plan["id"];
    write("catalogue.json", catalogue);
    Try({
        {kWithBackups, "mount", R"({"recoveryPoint": 1766880000})",
         R"({"pathes":["DATA/mounts/101/1766880000/disk1"]})"},
        {kWithBackups, "configureBackup", kOn + "}}}", "{}"},
        {kWithBackups, "configureBackup", kOff, "{}"},
        {kWithBackups, "configureBackup", R"({"isEnabled": true})", "{}"},
    });
    EXPECT_EQ(find_plan()["id"], plan["id"]) << "not in the one before";
    EXPECT_EQ(find_plan()["options"]["backupOptions"]["archiveProtection"],
              plan["options"]["backupOptions"]["archiveProtection"]);
}

// The server goes on showing what was there before.
TEST_F(RequestsTest, LeaveAllPlans) {
    Try({{kWithBackups, "configureBackup",
          R"({"isEnabled": true, "plan":)"
          R"( {"options": {"archiveProtection": {"value": {"usePassword": true}}}}})",
          "{}"}});
    Json::Value faults, listed;
    const auto go_on_showing = [&](const std::string& path, const Json::Value& data) {
        Json::Value& fault = faults.append(Json::objectValue);
        fault["request"] = "GET /bc/api/xqv/" + path;
        fault["status"] = 200;
        fault["times"] = 9;
        fault["answer"]["data"] = data;
    };
    for (const Json::Value& plan : provider.ReadJson("server/plans.json")) {
        if (plan["name"] == "hostdeck") continue;  // that of the machine
        listed.append(Json::objectValue)["planId"] = plan["id"];
        go_on_showing("backup/plans/" + plan["id"].asString(), plan);
    }
    go_on_showing("protected_resources", listed);
    provider.Write("server/faults.json", Json::FastWriter().write(faults));
    Try({{kWithBackups, "configureBackup", R"({"isEnabled": false})", "{}"}});
    EXPECT_THAT(provider.ReadText("server/plans.json"), Not(HasSubstr("A1B2C3D4-1010")));
}

// The container asks for less than the plan does that the machine shares.
TEST_F(RequestsTest, ChangeNothingForOthers) {
    const auto get_plans = [&] { return provider.ReadJson("server/plans.json"); };
    const Json::Value plans = get_plans();
    const std::string shared = plans.getMemberNames()[0], of_other = plans.getMemberNames()[1];
    const auto configure = [](const std::string& keep) {
        return R"({"isEnabled": "true", "plan": {"retention": {"keep": )" + keep + "}}}";
    };
    const char kOn[] = R"({"isEnabled": true})", kOff[] = R"({"isEnabled": "false"})";
    Try({
        {kWithout, "configureBackup", configure("7"), "{}"},  // as it is: joins
        {kWithout, "configureBackup", configure("0"), "-32013 Plan is applied to multiple"},
        {kWithout, "configureBackup", kOff, "{}"},
        {kWithout, "configureBackup", configure("0"), "{}"},  // gets its own
        {kWithout, "configureBackup", configure("1"), "{}"},
    });
    EXPECT_EQ(get_plans()[shared], plans[shared]);
    EXPECT_EQ(get_plans().size(), 3u);

    // Who comes back takes up his plan with his backups. Nobody else joins it, nor one that the
    // machine has left.
    Try({
        {kWithBackups, "configureBackup", kOff, "{}"},
        {kWithBackups, "configureBackup", kOn, "{}"},
        {kHost, "configureBackup", kOff, "{}"},
        {kWithout, "configureBackup", kOff, "{}"},
        {kWithout, "configureBackup", kOn, "{}"},
    });
    Json::Value changed = get_plans();
    EXPECT_TRUE(changed[shared]["sources"]["data"].empty());
    EXPECT_EQ(changed[of_other], plans[of_other]);
    EXPECT_EQ(changed.size(), 4u);

    // One source may stand for many resources.
    changed[of_other]["sources"]["data"][0]["id"] = "with A1B2C3D4-1010-4101-8101-000000000101";
    provider.Write("server/plans.json", Json::FastWriter().write(changed));
    Try({{kWithBackups, "editBackupPlan",
          R"({"panelType": "", "searchByPrePost": false, "plan": {"retention": {}}})",
          "-32013 Plan is applied to multiple"}});
}

TEST_F(RequestsTest, SurviveTheServersFailures) {
    const auto fail = [&](const std::string& fault) {
        provider.Write("server/faults.json", "[{" + fault + "}]");
    };
    const char kMethod[] = "getCloudGroupInfo";
    const std::string answer = Ask(provider, kHost, kMethod);
    EXPECT_THAT(answer, StartsWith("{\"privileges\":"));
    for (const char* fault : {
             R"("request": "/groups/", "status": 500, "answer": "typed secret")",
             R"("request": "/groups/", "status": 200, "answer": "<typed secret")",
             R"("request": "/groups/", "status": 403, "answer": {"error": {"code": 5}})",
             R"("request": "/groups/", "status": 403, "answer": {"error": {"code": "x"}})",
         }) {
        fail(fault);
        EXPECT_THAT(Ask(provider, kHost, kMethod), StartsWith("-32")) << fault;
        EXPECT_EQ(Ask(provider, kHost, kMethod), answer);
    }
    EXPECT_THAT(provider.ReadText("agent.log"), HasSubstr("not convertible to Int"));
    fail(R"("request": "/groups/", "status": 401, "answer": {})");
    EXPECT_EQ(Ask(provider, kHost, kMethod), answer) << "logs in again";

    fail(R"("request": "protected", "status": 403, "answer": {"error": {"code": 1018,)"
         R"( "message": "No such customer"}})");
    EXPECT_EQ(Ask(provider, kHost, "getRecoveryPoints"), "-32007 No such customer");
    fail(R"("request": "operations/run", "status": 403, "answer": {"error": {"code": 1002}})");
    EXPECT_THAT(Ask(provider, kHost, "runBackup"), StartsWith("-32004 Error code 403"));

    // What may run is not to be started again.
    const char kPoint[] = R"({"recoveryPoint": 1766448000})";
    for (const char* fault : {R"("drop": true)", R"("status": 504, "answer": "<html>")",
                              R"("status": 200, "answer": "<html>")"}) {
        fail(R"("request": "operations/run", )" + std::string(fault));
        EXPECT_THAT(Ask(provider, kHost, "recoverMachine", kPoint), StartsWith("-32014 The man"));
        fail(R"("request": "operations/run", )" + std::string(fault));
        EXPECT_THAT(Ask(provider, kHost, "runBackup"), StartsWith("-32014 The man"));
    }
    fail(R"("request": "POST /bc/api/xqv/recovery/plan_drafts/", "drop": true)");
    EXPECT_THAT(Ask(provider, kHost, "recoverMachine", kPoint), StartsWith("-32603 "));

    // While nobody knows whether a resource has a plan, it gets no other one.
    const char kOn[] = R"({"isEnabled": true})";
    EXPECT_EQ(Ask(provider, kWithBackups, "configureBackup", R"({"isEnabled": false})"), "{}");
    for (const char* request : {"get_applicable_plans", "POST /bc/api/subscriptions", "?subscr"}) {
        fail(R"("status": 500, "answer": "", "request": ")" + std::string(request) + '"');
        EXPECT_THAT(Ask(provider, kWithBackups, "configureBackup", kOn), StartsWith("-32603 "));
    }
    EXPECT_EQ(Ask(provider, kWithBackups, "configureBackup", kOn), "{}");
    EXPECT_EQ(provider.ReadJson("server/plans.json").size(), 2u);

    provider.server.Stop(SIGKILL);
    EXPECT_THAT(Ask(provider, kHost, kMethod), StartsWith("-32"));
    provider.StartServer();
    EXPECT_EQ(Ask(provider, kHost, kMethod), answer);
}

}  // namespace
