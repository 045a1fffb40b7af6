#include <gmock/gmock.h>
#include <poll.h>
#include <sys/inotify.h>

#include <boost/algorithm/string/replace.hpp>

#include "core/file/posix_descriptor.h"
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
         "-32003 The password is wrong."},
        {kHost, "getPanelMetaData", kLocked + R"("archive secret"})", kMetadataOfHost},
        {kHost, "getPanelMetaData", R"({"sliceURI": "/backups/hostdeck-1.qxfx"})", kMetadataOfHost},
        {kHost, "getPanelMetaData", R"({"sliceURI": "/none"})", "-32003 No slices found for URI"},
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

// Some panels write null for what they don't set, and an empty schedule for a plan that is paused.
TEST_F(RequestsTest, LeaveWhatIsNotGiven) {
    const Json::Value plans = provider.ReadJson("server/plans.json");
    const auto plan = [](const std::string& plan) {
        return R"({"panelType": "", "searchByPrePost": false, "isEnabled": true, "plan": )" + plan +
               '}';
    };
    const std::string kNothing =
        R"({"name": null, "scheme": {"schedule": ""}, "options": null, "retention": {"keep": null}})";
    Try({
        {kHost, "configureBackup", plan(kNothing), "{}"},
        {kHost, "editBackupPlan", plan(kNothing), "-32013 No properties passed."},
        {kHost, "configureBackup", R"({"isEnabled": null})", "-32600 "},
    });
    EXPECT_EQ(provider.ReadJson("server/plans.json"), plans);
    Try({
        {kHost, "editBackupPlan", plan(R"({"name": null, "retention": {"keep": 3}})"), "{}"},
        {kHost, "getBackupPlanInfo", "{}", R"({"cleanup":{"keep":3},)"},
        {kHost, "setCloudUserInfo", R"({"notifications_backup": null, "email": null})", "{}"},
    });
    EXPECT_EQ(provider.ReadJson("server/plans.json")[plans.getMemberNames()[0]]["name"],
              "hostdeck");
    EXPECT_EQ(provider.ReadJson("server/users.json")["user-1001"]["notifications_backup"], 1);
}

// Each is what the machine's plan is like when somebody asks for backups.
TEST_F(RequestsTest, JoinOnlyPlansThatDoWhatIsAsked) {
    const Json::Value plans = provider.ReadJson("server/plans.json");
    const std::string id = plans.getMemberNames()[0];
    const std::string kMachine = R"({"id": "phm.OTHER@MACHINE.disks"})";
    const std::string kContainer = R"({"id": "vm.OTHER@5D37EB9E-61CE-49C0-B973-CF8EF7739F63"})";
    const std::string kOwn = plans[id]["sources"]["data"][0].toStyledString();
    const std::string kPassword =
        R"("options": {"specificParameters": {"applications": ["cPanel"]}, "backupOptions":)"
        R"( {"archiveProtection": {"value": {"usePassword": true}}}})";
    const std::string kTools =
        R"("options": {"backupOptions": {"prePostDataCommands": {"usePreCommands": true,)"
        R"( "preCommands": {"command": "/usr/lib/Quorvan/Tessarine/hostdeckprecapture"},)"
        R"( "usePostCommands": true,)"
        R"( "postCommands": {"command": "/usr/lib/Quorvan/Tessarine/hostdeckpostcapture"}}}})";
    const std::string kKeep1 = R"({"retention": {"keep": 1}})";
    const struct {
        const char* container;
        std::string sources, change, wanted, answer;
        bool is_inside;  // afterwards, in this plan
        size_t count;    // of all plans
    } cases[] = {
        {kWithout, kOwn, "", "{}", "{}", true, 2},
        {kWithout, kOwn, R"("enabled": false)", "{}", "{}", false, 3},
        {kWithout, kOwn, kPassword, "{}", "{}", false, 3},
        {kHost, kOwn, R"("enabled": false)", "{}", "{}", false, 3},
        {kHost, kOwn, kPassword, "{}", "{}", true, 2},
        {kHost, kOwn, kTools, "{}", "{}", false, 3},
        {kHost, kOwn + ',' + kContainer, "", kKeep1, "{}", true, 2},
        {kHost, kOwn + ',' + kMachine, "", "{}", "{}", true, 2},
        {kHost, kOwn + ',' + kMachine, "", kKeep1, "-32013 Plan is applied to multi", true, 2},
        {kHost, kOwn + ',' + kMachine, kPassword, "{}", "{}", false, 3},
        {kHost, kMachine, "", "{}", "{}", true, 2},
        {kHost, kMachine, "", kKeep1, "{}", false, 3},
        {kHost, kContainer, "", kKeep1, "{}", true, 2},  // it has made backups there
        {kWithout, kMachine, "", "{}", "{}", false, 3},  // that of another server
    };
    // The server lists its plans at once, but for the last one.
    provider.Write("server/faults.json", R"([{"request": "POST /bc/api/subscriptions/",)"
                                         R"( "times": 99, "status": 200, "answer": []}])");
    for (const auto& c : cases) {
        const std::string what = c.container + ('[' + c.sources + ']') + c.change + c.wanted;
        Json::Value changed = plans, change;
        const std::string sources = R"("sources": {"data": [)" + c.sources + "]}";
        const std::string text = '{' + sources + (c.change.empty() ? "" : ",") + c.change + '}';
        ASSERT_TRUE(Json::Reader().parse(text, change)) << text;
        for (const std::string& name : change.getMemberNames()) changed[id][name] = change[name];
        provider.Write("server/plans.json", Json::FastWriter().write(changed));
        EXPECT_THAT(Ask(provider, c.container, "configureBackup",
                        R"({"isEnabled": true, "panelType": "cPanel", "plan": )" + c.wanted + '}'),
                    StartsWith(c.answer))
            << what;
        const Json::Value now = provider.ReadJson("server/plans.json");
        const char* instance = c.container == kHost ? "0C0A1B5E-9D2F" : "A1B2C3D4-1020";
        const std::string inside = now[id]["sources"].toStyledString();
        EXPECT_EQ(inside.find(instance) != inside.npos, c.is_inside) << what;
        EXPECT_EQ(now.size(), c.count) << what;
    }

    // If that fails after the new plan is made, the next try leaves the paused one.
    Json::Value paused = plans;
    paused[id]["enabled"] = false;
    provider.Write("server/plans.json", Json::FastWriter().write(paused));
    provider.Write("server/faults.json", R"([{"request": "remove_resources", "status": 500}])");
    const char kOn[] = R"({"isEnabled": true, "panelType": "cPanel"})";
    Try({{kHost, "configureBackup", kOn, "-32603 "}, {kHost, "configureBackup", kOn, "{}"}});
    const Json::Value now = provider.ReadJson("server/plans.json");
    EXPECT_TRUE(now[id]["sources"]["data"].empty());
    EXPECT_EQ(now.size(), 3u);
}

// What the add-on finds a plan by can't be edited away.
TEST_F(RequestsTest, KeepPlansThatCanBeFound) {
    const std::string kStart = R"({"panelType": "cPanel", "searchByPrePost": false, )"
                               R"("isEnabled": true, "plan": )";
    const std::string kNoPanel =
        kStart + R"({"application_options": {"cPanelBackupEnabled": false}, "options": {}}})";
    const std::string kNoTools =
        kStart + R"({"options": {"prePostDataCommands": {"usePreCommands": false}}}})";
    const std::string kOwnPlan = R"({"isEnabled": true, "plan": {"retention": {"keep": 3}}})";
    Try({
        {kHost, "editBackupPlan", kNoPanel, "-32013 The add-on finds the plan by its setting 'cP"},
        {kHost, "configureBackup", kNoPanel, "-32013 The add-on finds the plan by"},
        {kWithout, "configureBackup", kNoTools, "-32013 The add-on finds the plan by"},
        {kWithout, "configureBackup", kOwnPlan, "{}"},
        {kWithout, "editBackupPlan", kNoTools,
         "-32013 The add-on finds the plan by its setting 'p"},
        {kHost, "editBackupPlan", kNoTools, "{}"},  // it is found by its panel
        {kWithout, "configureBackup", R"({"isEnabled": false})", "{}"},
    });
    EXPECT_THAT(provider.ReadText("server/plans.json"), Not(HasSubstr("A1B2C3D4-1020")));
}

// The server lists resources without a plan, and plans that are gone.
TEST_F(RequestsTest, PassOverPlansThatAreNotThere) {
    const char kListing[] = R"({"request": "protected_resources", "times": 9, "status": 200,)"
                            R"( "answer": {"data": [)";
    const char kGone[] = R"({"request": "backup/plans/-GONE", "times": 9, "status": 404,)"
                         R"( "answer": {"cause": "There is no plan"}})";
    const std::string kOff = R"({"isEnabled": false})";
    provider.Write("server/faults.json",
                   '[' + std::string(kListing) + "{}, {\"planId\": null}]}}]");
    Try({
        {kHost, "getBackupInfo", "{}", R"({"backupProgress":null,"isEnabled":false,)"},
        {kHost, "configureBackup", kOff, "{}"},
    });
    provider.Write("server/faults.json",
                   '[' + std::string(kListing) + R"({"planId": "-GONE"},)" +
                       R"({"planId": "00000001-AAAA-4AAA-8AAA-AAAAAAAAAAAA"}]}}, )" + kGone + ']');
    Try({
        {kHost, "getBackupInfo", "{}", R"({"backupProgress":null,"isEnabled":true,)"},
        {kHost, "recoverMachine", R"({"recoveryPoint": 1766620800})", "{}"},  // locked
    });

    // A proxy in front of the server knows nothing of plans.
    const std::string kOn = R"({"isEnabled": true})";
    const std::tuple<const char*, std::string> kRequests[] = {
        {"getBackupInfo", "{}"}, {"configureBackup", kOff}, {"configureBackup", kOn}};
    const std::string kText = R"(, "status": 404, "answer": "404 page not found")";
    const std::string kFaults[] = {R"("GET /bc/api/xqv/backup/plans/")" + kText,
                                   R"("protected_resources")" + kText,
                                   R"("protected_resources", "status": 200, "answer": "")"};
    for (const std::string& fault : kFaults)
        for (const auto& [method, parameters] : kRequests) {
            provider.Write("server/faults.json", R"([{"request": )" + fault + "}]");
            Try({{kHost, method, parameters, "-32603 "}});
        }

    // One that goes just now may be that of the resource, or the first that it could join. The
    // server's list may go on changing for hours.
    Json::Value plans = provider.ReadJson("server/plans.json");
    Json::Value gone = plans["00000001-AAAA-4AAA-8AAA-AAAAAAAAAAAA"];
    gone["id"] = "-GONE";
    plans["-GONE"] = gone;
    provider.Write("server/plans.json", Json::FastWriter().write(plans));
    provider.Write("server/faults.json",
                   R"([{"request": "backup/plans/-GONE"}, )" + std::string(kGone) +
                       R"(, {"request": "POST /bc/api/subscriptions/", "status": 200,)"
                       R"( "answer": [{}], "headers": {"Retry-After": "200"}}])");
    Try({{kHost, "configureBackup", kOn, "{}"}, {kWithout, "configureBackup", kOn, "{}"}});
    plans = provider.ReadJson("server/plans.json");
    EXPECT_EQ(plans.size(), 3u);
    EXPECT_EQ(plans["00000001-AAAA-4AAA-8AAA-AAAAAAAAAAAA"]["sources"]["data"].size(), 2u);
}

// As for a resource that was never protected. It asks for less than the machine's plan does. Then
// all plans are paused.
TEST_F(RequestsTest, FindNoPlanWhereTheServerHasNoList) {
    for (const char* answer :
         {R"({}, "status": 404)", R"("", "status": 404)", R"({}, "status": 200)"}) {
        provider.Write("server/faults.json",
                       R"([{"request": "protected_resources", "times": 99, "answer": )" +
                           std::string(answer) + "}]");
        Try({{kWithout, "getBackupInfo", "{}", R"({"backupProgress":null,"isEnabled":false,)"},
             {kWithout, "configureBackup", R"({"isEnabled": false})", "{}"},
             {kWithout, "configureBackup",
              R"({"isEnabled": true, "plan": {"retention": {"keep": 1}}})", "{}"}});
        Json::Value plans = provider.ReadJson("server/plans.json");
        int own = 0;
        for (Json::Value& plan : plans) {
            own += plan["sources"].toStyledString().find("A1B2C3D4-1020") != std::string::npos;
            plan["enabled"] = false;
        }
        EXPECT_EQ(own, 1);
        provider.Write("server/plans.json", Json::FastWriter().write(plans));
    }
}

// "On" waits until the server knows the panel.
TEST_F(RequestsTest, SwitchBackupsOffWhileTheyAreSwitchedOn) {
    const std::string resources = provider.ReadText("server/resources.json");
    provider.Write("server/resources.json", "{}");
    std::thread panel([&] {
        EXPECT_THAT(Ask(provider, kWithout, "configureBackup", R"({"isEnabled": true})"),
                    StartsWith("-32603 The backups were switched off"));
    });
    while (provider.ReadText("server/requests.log").find("xqv/resources") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    Try({{kWithout, "configureBackup", R"({"isEnabled": false})", "{}"}});
    provider.Write("server/resources.json", resources);
    panel.join();
    EXPECT_THAT(provider.ReadText("server/plans.json"), Not(HasSubstr("A1B2C3D4-1020")));
}

// Each changes its own copy of the plan and saves it whole, with all who are in it.
TEST_F(RequestsTest, ChangeAPlanOneAfterTheOther) {
    const auto edit = [&](const std::string& plan) {
        return Ask(provider, kHost, "editBackupPlan",
                   R"({"panelType": "", "searchByPrePost": false, "plan": )" + plan + '}');
    };
    provider.Write("server/faults.json", R"([{"request": "save_plan", "delay": 5}])");
    std::thread other([&] { EXPECT_EQ(edit(R"({"scheme": {"schedule": "weekly"}})"), "{}"); });
    while (provider.ReadText("server/requests.log").find("save_plan") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    std::thread container([&] {
        EXPECT_EQ(Ask(provider, kWithout, "configureBackup", R"({"isEnabled": true})"), "{}");
    });
    Try({{kHost, "configureBackup", R"({"isEnabled": true, "plan": {"retention": {"keep": 3}}})",
          "{}"}});
    container.join();
    other.join();
    EXPECT_THAT(provider.ReadText("server/plans.json"), HasSubstr("A1B2C3D4-1020"));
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
    Try({{kWithout, "configureBackup", R"({"isEnabled": true})", "{}"}});
    EXPECT_EQ(provider.agent.Stop(SIGTERM), 0);
}

// The agent keeps a local plan of its own for a container that has joined the machine's plan. What
// isn't set is null.
TEST_F(RequestsTest, ReadWhatTheCatalogueHas) {
    Try({{kWithout, "configureBackup", R"({"isEnabled": true})", "{}"}});
    Json::Value catalogue = provider.ReadJson("catalogue.json");
    for (const int of_machine : {0, 7, 8}) {  // a backup, its plan, the protection
        std::string row = Json::FastWriter().write(catalogue[of_machine]);
        boost::replace_all(row, "0C0A1B5E-9D2F-4E63-8A77-5F1E2D3C4B5A",
                           "A1B2C3D4-1020-4102-8102-000000000102");
        boost::replace_all(row, "00000001-BBBB", "00000003-BBBB");
        boost::replace_all(row, "\"hostdeck-1.qxfx\"", "\"renamed.qxfx\"");
        Json::Value parsed;
        Json::Reader().parse(row, parsed);
        catalogue.append(parsed);
    }
    Json::Value backup = catalogue[0];
    backup["Attributes"]["ID"] = "nameless";
    backup["Attributes"]["CreationTime:i64"] = 5;
    backup["Attributes"]["Location"]["Name"] = Json::nullValue;
    catalogue.append(backup);
    backup["Attributes"].removeMember("CreationTime:i64");
    backup["Attributes"]["CreationTime"] = Json::nullValue;
    catalogue.append(backup);
    backup["Attributes"]["MetaInformation"] = Json::nullValue;
    catalogue.append(backup);
    catalogue[19]["ID.StorageUri"] = Json::nullValue;
    provider.Write("catalogue.json", Json::FastWriter().write(catalogue));

    Try({
        {kWithout, "getBackupInfo", "{}", R"({"backupProgress":null,"isEnabled":true,"last)"},
        {kWithout, "getRecoveryPoints", "{}",
         R"({"locations":[{"id":"/backups","name":"/backups",)"
         R"("recoveryPoints":[1766448000],"type":"local_folder"}],)"},
        {kHost, "mount", R"({"recoveryPoint": 1766707200})", R"({"pathes":)"},  // on a share
    });
    EXPECT_THAT(Ask(provider, kHost, "getRecoveryPoints"),
                HasSubstr(R"({"id":"/backups","name":"/backups",)"
                          R"("recoveryPoints":[1766448000,1766534400,5],)"));
}

// At boot, when nobody has decided yet whether the add-on runs.
TEST_F(RequestsTest, OfContainersWaitForTheirTools) {
    provider.agent.Stop(SIGTERM);
    std::filesystem::remove_all(provider.Path("var/AgentCommData"));
    provider.Write("etc/Tessarine.config",
                   boost::replace_all_copy(provider.ReadText("etc/Tessarine.config"),
                                           "EnableHostdeck", "Other"));
    const std::string tool = "lib/Tessarine/prlctl", runs = "\"$AGENT_DATA/runs\"";
    provider.Write(tool, "#!/bin/sh\necho >>" + runs + "\n[ $(wc -l <" + runs +
                             ") -gt 2 ] || exit 1\n" + provider.ReadText(tool));
    provider.StartAgent();
    Try({{kWithBackups, "getInstanceInfo", "{}", R"({"id":"A1B2C3D4-1010)"}});
}

// Editors empty a file before they write it, or put a new one in its place.
TEST_F(RequestsTest, LeaveTheSettingsToTheirEditor) {
    const std::string settings = provider.ReadText("etc/Tessarine.config");
    const std::string path = provider.Path("etc/Tessarine.config");
    std::ofstream editor(path);
    const Common::Descriptor readers(inotify_init1(IN_CLOEXEC));
    inotify_add_watch(readers.Get(), path.c_str(), IN_CLOSE_NOWRITE);
    pollfd next_reader{readers.Get(), POLLIN, 0};
    while (poll(&next_reader, 1, 100) == 0) editor = std::ofstream(path);
    editor << settings;
    editor.close();
    std::this_thread::sleep_for(std::chrono::seconds(2));
    EXPECT_EQ(provider.ReadText("etc/Tessarine.config"), settings);

    std::filesystem::rename(path, path + "~");
    while (provider.ReadText("agent.log").find("Can not read value") == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_FALSE(std::filesystem::exists(path));
    std::filesystem::rename(path + "~", path);
}

// Their addresses may name the user, and tell his password. One location lies in another.
TEST_F(RequestsTest, LogOnToShares) {
    const char* const kFiles[] = {"backups/host-4-share.json", "catalogue.json", "profiles",
                                  "server/locked_backups.json"};
    std::map<std::string, std::string> texts;
    for (const char* file : kFiles) texts[file] = provider.ReadText(file);
    for (const std::string server :
         {"//nas", "smb://nas", "smb://backup@nas", "smb://backup:typed secret@nas"}) {
        const bool has_password = server.find("secret") != server.npos;
        for (const char* file : kFiles)
            provider.Write(
                file, boost::replace_all_copy(texts[file], "//nas/backups", server + "/backups"));
        Json::Value catalogue = provider.ReadJson("catalogue.json"), outer;
        outer["^Is"] = "DMS::BackupLocation";
        outer["ID.StorageUri"] = server;
        catalogue.insert(0, outer);
        provider.Write("catalogue.json", Json::FastWriter().write(catalogue));
        if (has_password) {
            Json::Value backup = provider.ReadJson(kFiles[0]);
            for (const char* name : {"userName", "userPassword"}) backup.removeMember(name);
            provider.Write(kFiles[0], Json::FastWriter().write(backup));
            provider.Write("server/locked_backups.json", "{}");
        }
        const std::string kPoint = R"({"recoveryPoint": 1766707200})";
        const std::string kUri = R"({"sliceURI": ")" + server + R"(/backups/hostdeck-1.qxfx/4"})";
        for (const std::string& backup : {kPoint, kUri})
            Try({
                {kHost, "getPanelMetaData", backup, R"({"metadata":")"},
                {kHost, "recoverMachine", backup, "{}"},
                {kHost, "mount", backup, R"({"pathes":["DATA/mounts/0/1766707200/disk1"]})"},
                {kHost, "unmountAll", "{}", "{}"},
            });
    }
}

// The server asks for the logon, whichever name of the backup shows the share: its ID, its URI or,
// in the end, that which the agent gives it.
TEST_F(RequestsTest, RecoverFromSharesWithALogon) {
    const std::string share = "//nas/backups/hostdeck-1.qxfx/4", file = "file:" + share;
    const std::string other = "//10.0.0.5/backups/hostdeck-1.qxfx/4";  // the same server
    const auto write = [&](const char* name, const Json::Value& value) {
        provider.Write(name, Json::FastWriter().write(value));
    };
    Json::Value locks = provider.ReadJson("server/locked_backups.json");
    locks[file] = locks[other] = locks[share];
    write("server/locked_backups.json", locks);
    Json::Value backup = provider.ReadJson("backups/host-4-share.json");
    backup["stream"] = file;
    for (const char* name : {"userName", "userPassword"}) backup.removeMember(name);
    write("backups/host-4-share.json", backup);

    Json::Value catalogue = provider.ReadJson("catalogue.json");
    const std::string kPoint = R"({"recoveryPoint": 1766707200})";
    const struct {
        std::string id, uri, asked;
    } cases[] = {{share, file, kPoint},
                 {other, share, kPoint},
                 {file, file, R"({"sliceURI": ")" + file + "\"}"}};
    for (const auto& [id, uri, asked] : cases) {
        catalogue[3]["Attributes"]["ID"] = id;
        catalogue[3]["Attributes"]["SliceUri"] = uri;
        write("catalogue.json", catalogue);
        write("server/credentials.json", Json::objectValue);
        Try({{kHost, "recoverMachine", asked, "{}"}});
    }

    // The agent needs none for a folder, where the backup of a container is looked for first.
    catalogue[5]["Attributes"]["ID"] = share;
    write("catalogue.json", catalogue);
    write("server/credentials.json", Json::objectValue);
    Try({{kWithBackups, "recoverMachine", R"({"recoveryPoint": 1766880000})", "{}"}});

    // Nobody needs one for an address with a password, though the agent's name has none.
    const std::string open = "smb://backup:typed secret@nas/backups/hostdeck-1.qxfx/4";
    backup["stream"] = open;
    backup["uri"] = other;
    write("backups/host-4-share.json", backup);
    Try({{kHost, "recoverMachine", R"({"sliceURI": ")" + open + "\"}", "{}"}});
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
    // As getBackupPlanInfo shows it, without the password.
    const std::string kShown = R"("archiveProtection": {"value": {"usePassword": true}}}}})";
    Json::Value backup = provider.ReadJson("backups/container-1.json");
    backup["password"] = "typed secret";
    write("backups/container-1.json", backup);
    provider.Write("profiles", provider.ReadText("profiles") +
                                   "5D0F3A86-2B7C-4E19-A3D8-6C9B1E4F7A20\t6\tplan_id:"
                                   "00000002-BBBB-4BBB-8BBB-BBBBBBBBBBBB\t\ttyped secret\n");
    Try({
        {kWithBackups, "configureBackup", kOff, "{}"},
        {kWithBackups, "configureBackup",
         kOn + R"("archiveProtection": {"value":)"
               R"( {"usePassword": true, "password": "typed secret"}}}}})",
         "{}"},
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
        {kWithBackups, "configureBackup", kOn + kShown, "{}"},
        {kWithBackups, "configureBackup", kOn + R"("archiveProtection": {"value": {}}}}})", "{}"},
        {kWithBackups, "editBackupPlan",
         R"({"panelType": "", "searchByPrePost": false, "plan": {"options": {)" + kShown, "{}"},
        {kWithBackups, "configureBackup", kOff, "{}"},
        {kWithBackups, "configureBackup", R"({"isEnabled": true})", "{}"},
    });
    EXPECT_EQ(provider.ReadJson("server/plans.json").size(), 3u);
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

// The container asks for less than the plan does that the machine shares. The archives have other
// names since the last backups.
TEST_F(RequestsTest, ChangeNothingForOthers) {
    const auto get_plans = [&] { return provider.ReadJson("server/plans.json"); };
    Json::Value renamed = get_plans();
    for (Json::Value& plan : renamed) plan["route"]["stages"][0]["archiveName"] = "new";
    provider.Write("server/plans.json", Json::FastWriter().write(renamed));
    const Json::Value plans = renamed;
    const std::string shared = plans.getMemberNames()[0], of_other = plans.getMemberNames()[1];
    const auto configure = [](const std::string& keep) {
        return R"({"isEnabled": "true", "plan": {"retention": {"keep": )" + keep + "}}}";
    };
    const char kOn[] = R"({"isEnabled": true})", kOff[] = R"({"isEnabled": "false"})";
    Try({
        {kWithout, "configureBackup", configure("7"), "{}"},  // as it is: joins
        {kWithout, "configureBackup", configure("0"), "-32013 Plan is applied to multiple"},
        {kHost, "configureBackup", kOff, "{}"},  // who comes back finds his plan as he left it
        {kWithout, "configureBackup", configure("0"), "-32013 Plan is applied to multiple"},
        {kWithout, "editBackupPlan",
         R"({"panelType": "", "searchByPrePost": false, "plan": {"retention": {"keep": 0}}})",
         "-32013 Plan is applied to multiple"},
        {kWithout, "configureBackup", kOff, "{}"},
        {kHost, "configureBackup", kOn, "{}"},
        {kWithout, "configureBackup", configure("0"), "{}"},  // gets its own
        {kWithout, "configureBackup", configure("1"), "{}"},
    });
    EXPECT_EQ(get_plans()[shared], plans[shared]);
    EXPECT_EQ(get_plans().size(), 3u);

    // Who comes back takes up his plan with his backups. Nobody else joins it, nor one that the
    // machine has left, if only since the server listed it.
    Try({
        {kWithBackups, "configureBackup", kOff, "{}"},
        {kWithBackups, "configureBackup", kOn, "{}"},
        {kWithout, "configureBackup", kOff, "{}"},
    });
    const std::string kPoll = "POST /bc/api/subscriptions/";
    provider.Write("server/requests.log", "");
    provider.Write("server/faults.json", R"([{"delay": 2, "request": ")" + kPoll + "\"}]");
    std::thread panel([&] { Try({{kWithout, "configureBackup", kOn, "{}"}}); });
    while (provider.ReadText("server/requests.log").find(kPoll) == std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    Try({{kHost, "configureBackup", kOff, "{}"}});
    panel.join();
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

    // A container that is alone in the plan of another one, which may come back.
    changed[of_other]["sources"]["data"][0]["id"] = boost::replace_all_copy(
        plans[of_other]["sources"]["data"][0]["id"].asString(),
        "A1B2C3D4-1010-4101-8101-000000000101", "A1B2C3D4-1020-4102-8102-000000000102");
    provider.Write("server/plans.json", Json::FastWriter().write(changed));
    Try({{kWithout, "configureBackup", configure("1"), "-32013 Plan is applied to multiple"}});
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
    // Nor to be sent again: after a time-out the transport says that another try may help.
    const std::string transport = provider.ReadText("http.json");
    provider.Write("http.json", R"({"authorities": "server/certificate.pem", "timeout": 3})");
    const size_t plans = provider.ReadJson("server/plans.json").size();
    const struct {
        const char *request, *container, *method, *parameters;
    } once[] = {
        {"recovery/plan_operations/run", kHost, "recoverMachine", kPoint},
        {"backup/plan_operations/run", kHost, "runBackup", "{}"},
        {"create_plan", kWithout, "configureBackup",
         R"({"isEnabled": true, "plan": {"retention": {"keep": 1}}})"},
    };
    for (const auto& [request, container, method, parameters] : once) {
        const size_t before = provider.ReadText("server/requests.log").size();
        fail(R"("delay": 6, "request": ")" + std::string(request) + '"');
        EXPECT_THAT(Ask(provider, container, method, parameters), StartsWith("-32014 The man"));
        const std::string sent = provider.ReadText("server/requests.log").substr(before);
        EXPECT_EQ(sent.find(request), sent.rfind(request));
    }
    while (provider.ReadJson("server/plans.json").size() == plans)  // the server is slow
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    provider.Write("http.json", transport);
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
    EXPECT_EQ(provider.ReadJson("server/plans.json").size(), 3u) << "with that of above";

    provider.server.Stop(SIGKILL);
    EXPECT_THAT(Ask(provider, kHost, kMethod), StartsWith("-32"));
    provider.StartServer();
    EXPECT_EQ(Ask(provider, kHost, kMethod), answer);
}

}  // namespace
