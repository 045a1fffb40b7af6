#include "support/provider.h"

#include <gmock/gmock.h>

#include "agent/archive_manager.h"
#include "agent/http.h"
#include "agent/mundrel_client.h"
#include "core/common/find_component.h"
#include "core/process/command.h"
#include "platform/agent/components.h"
#include "support/thrown_error.h"

// What surrounds the module here, as the module finds it.
namespace {

using Common::Error;
using testing::HasSubstr;

class ProviderTest : public testing::Test {
protected:
    template <class Interface>
    Interface& Get(uint32_t id) {
        return Common::GetComponentByType<Interface>(components_, id);
    }

    Http::HttpResponse Send(const std::string& method, const std::string& path,
                            const std::string& body = "") {
        const uint32_t port = provider_.ReadJson("server/settings.json")["port"].asUInt();
        const auto server = Get<Http::TransportFactory>(Http::kTransportFactoryId)
                                .CreateTransport({"https://localhost", port}, {}, {});
        const Http::HttpRequest request{path, headers_, body};
        return method == "GET"    ? server->Get(request)
               : method == "POST" ? server->Post(request)
                                  : server->Put(request);
    }

    Provider provider_{false};
    Components components_{provider_.Path()};
    std::map<std::string, std::string> headers_{{"Authorization", "Bearer backup console token"}};
};

TEST_F(ProviderTest, BackupConsoleAnswers) {
    // "%" is the last id that the server has given.
    const struct {
        std::string method, path, body;
        uint32_t status;
        std::string answer;  // part of it
    } calls[] = {
        {"POST", "backup/plan_draft_operations/get_applicable_plans",
         R"({"resourcesIds":["host"]})", 200,
         R"({"Plans":[{"ID":"00000001-AAAA-4AAA-8AAA-AAAAAAAAAAAA"},)"},
        {"GET", "protected_resources?resourceId=0C0A1B5E-9D2F-4E63-8A77-5F1E2D3C4B5A", "", 200,
         R"({"data":[{"planId":"00000001-AAAA-4AAA-8AAA-AAAAAAAAAAAA"}]})"},
        {"GET", "protected_resources?resourceId=none", "", 200, R"({"data":[]})"},
        {"GET", "resources?resourceId=0C0A1B5E-9D2F-4E63-8A77-5F1E2D3C4B5A", "", 200,
         R"({"data":[{"installedApplications":["cPanel"]}]})"},
        {"GET", "locations/cloud/archives?machineId=1", "", 200, R"({"data":[]})"},
        {"GET", "backup/plans/none", "", 404, ""},

        {"POST", "backup/plan_drafts", R"({"resourcesIds":["host"]})", 200, "DraftID"},
        {"PUT", "backup/plan_drafts/%/parameters", R"({"planName":"new"})", 200, ""},
        {"PUT", "backup/plan_drafts/%/scheme", R"({"schedule":"nightly"})", 200, ""},
        {"PUT", "backup/plan_drafts/%/options", R"({"archiveProtection":5})", 200, ""},
        {"PUT", "backup/plan_drafts/%/application_options", R"({"cPanelBackupEnabled":true})", 200,
         ""},
        {"PUT", "backup/plan_drafts/%/retention", R"({"keep":3})", 200, ""},
        {"POST", "backup/plan_drafts_operations/create_plan", R"({"draftId":"%"})", 200, "PlanID"},
        {"GET", "backup/plans/%", "", 200,
         R"("name":"new","options":{"backupOptions":{"archiveProtection":5},)"
         R"("specificParameters":{"applications":["cPanel"]}},"route":{"stages":[{"archiveName":)"},
        {"GET", "backup/plans/%", "", 200,
         R"("cleanup":{"keep":3}}]},"scheme":{"schedule":"nightly"},)"
         R"("sources":{"data":[{"id":"host"}]})"},
        {"POST", "backup/plan_operations/run", R"({"planId":"%","resourcesIds":["host"]})", 200,
         ""},
        {"POST", "backup/plan_operations/add_resources",
         R"({"planId":"%","resourcesIds":["host"]})", 400, "assistantNotApplicableAlreadyApplied"},
        {"POST", "backup/plan_operations/remove_resources",
         R"({"planId":"%","resourcesIds":["host"]})", 200, ""},
        {"POST", "backup/plan_operations/run", R"({"planId":"%","resourcesIds":["host"]})", 400,
         "notInPlan"},
        {"POST", "backup/plan_drafts", R"({"planId":"%"})", 200, "DraftID"},
        {"POST", "backup/plan_drafts_operations/save_plan", R"({"draftId":"%"})", 200, ""},

        {"POST", "recovery/plan_drafts", R"({"backupId":"/locked/hostdeck-1.qxfx/3"})", 400,
         "passwordRequired"},
        {"POST", "recovery/plan_drafts", R"({"backupId":"//nas/backups/hostdeck-1.qxfx/4"})", 400,
         R"({"context":{"resourceAddress":"//nas/backups","resourceType":"share"})"
         R"(,"reason":"accessDenied"})"},
        {"POST", "user_profiles/current/credentials?machineId=1",
         R"({"address":"//nas/backups","userName":"backup","password":"share secret"})", 200, ""},
        {"POST", "recovery/plan_drafts",
         R"({"backupId":"//nas/backups/hostdeck-1.qxfx/4","recoveryType":"vm"})", 200, "DraftID"},
        {"GET", "recovery/plan_drafts/%", "", 200, R"("isValid":false)"},
        {"PUT", "recovery/plan_drafts/%/vm_destination_existing", "{}", 200, ""},
        {"GET", "recovery/plan_drafts/%", "", 200, R"("isValid":true)"},
        {"POST", "recovery/plan_drafts/%", "", 200, "PlanID"},
        {"POST", "recovery/plan_operations/run?machineId=1", R"({"planId":"%"})", 200, ""},
        {"POST", "recovery/plan_drafts", "[", 400, "notJson"},
        {"POST", "recovery/plan_drafts", "[]", 400, "wrongBody"},
    };
    std::string id;
    for (auto [method, path, body, status, answer] : calls) {
        for (std::string* text : {&path, &body})
            if (const size_t place = text->find('%'); place != text->npos)
                text->replace(place, 1, id);
        const auto response = Send(method, "/bc/api/xqv/" + path, body);
        EXPECT_EQ(response.status, status) << method << ' ' << path;
        EXPECT_THAT(response.body, HasSubstr(answer)) << method << ' ' << path;
        for (const char* name : {R"({"DraftID":")", R"({"PlanID":")"})
            if (response.body.starts_with(name)) id = response.body.substr(strlen(name), 36);
    }
    EXPECT_THAT(provider_.ReadText("server/requests.log"),
                HasSubstr("\nPOST /bc/api/xqv/recovery/plan_operations/run?machineId=1\n"));

    headers_.clear();
    EXPECT_EQ(Send("GET", "/bc/api/xqv/resources?resourceId=1").status, 401u);
}

TEST_F(ProviderTest, PlansComeBitByBitToSubscribers) {
    const auto subscription = Send("POST", "/bc/api/subscriptions");
    const std::string id = subscription.body.substr(strlen(R"({"id":")"), 36);
    EXPECT_EQ(Send("GET", "/bc/api/xqv/backup/plans?subscriptionId=" + id).status, 403u);

    headers_["Cookie"] = subscription.headers.at("Set-Cookie");
    EXPECT_THAT(Send("GET", "/bc/api/xqv/backup/plans?subscriptionId=" + id).body,
                testing::StartsWith(R"({"data":[{"enabled":true,"id":"00000001)"));
    const auto more = Send("POST", "/bc/api/subscriptions/" + id, R"({"timeout":2})");
    EXPECT_EQ(more.headers.at("Retry-After"), "1");
    EXPECT_THAT(more.body, testing::StartsWith(R"([{"data":{"enabled":true,"id":"00000002)"));
    EXPECT_EQ(Send("POST", "/bc/api/subscriptions/" + id, R"({"timeout":2})").body, "[]\n");
}

TEST_F(ProviderTest, ManagementConsoleKnowsTheAccount) {
    EXPECT_EQ(Send("GET", "/api/1/groups/17").status, 401u);
    headers_ = {{"Authorization", "Basic aG9zdGRlY2s6Y2xpZW50IHNlY3JldA=="}};
    EXPECT_EQ(Send("POST", "/api/2/idp/token", "grant_type=client_credentials").body,
              "{\"access_token\":\"management console token\"}\n");

    headers_ = {{"Authorization", "Bearer management console token"}};
    auto& accounts = Get<MundrelClient::ClientFactory>(MundrelClient::kClientFactoryId);
    EXPECT_EQ(accounts.CreateClient({})->GetToken(""), "backup console token");
    const std::string user = accounts.CreateClient({})->GetAccount().user_id;
    EXPECT_EQ(Send("GET", "/api/1/users/" + user).body, "{\"group\":17,\"uuid\":\"user-1001\"}\n");
    EXPECT_THAT(Send("GET", "/api/1/groups/17").body, HasSubstr("usage"));
    EXPECT_EQ(
        Send("PUT", "/api/1/users/user-1001?version=1", R"({"version":1,"lastname":"P"})").status,
        200u);
    EXPECT_EQ(
        Send("PUT", "/api/1/users/user-1001?version=1", R"({"version":1,"lastname":"Q"})").status,
        400u);
    EXPECT_THAT(Send("GET", "/api/1/users/user-1001").body, HasSubstr(R"("lastname":"P")"));
    EXPECT_THAT(Send("POST", "/api/2/idp/ott", R"({"login":"provider"})").body, HasSubstr("ott"));
}

TEST_F(ProviderTest, ServerFailsAsItIsTold) {
    const std::string path = "/bc/api/xqv/locations/cloud/archives";
    const auto send = [&] { Send("GET", path); };
    using Http::kTryAgain;

    provider_.Write("server/faults.json", R"([{"request": "GET /bc/", "times": 2, "drop": true},
        {"request": "POST /bc/", "drop": true},
        {"request": "cloud", "status": 500, "answer": {"reason": "x"}},
        {"request": "cloud", "status": 200, "answer": "<rubbish"},
        {"request": "cloud", "delay": 60}])");
    EXPECT_TRUE(ThrownError(send).FindByCode(kTryAgain));
    EXPECT_TRUE(ThrownError(send).FindByCode(kTryAgain));
    const Error dropped = ThrownError([&] { Send("POST", path); });
    EXPECT_TRUE(dropped && !dropped.FindByCode(kTryAgain)) << "it may have arrived";
    EXPECT_EQ(Send("GET", path).status, 500u);
    EXPECT_EQ(Send("GET", path).body, "<rubbish");
    provider_.Write("http.json", R"({"authorities": "server/certificate.pem", "timeout": 0.2})");
    EXPECT_TRUE(ThrownError(send).FindByCode(kTryAgain));

    provider_.Write("http.json", "{}");
    const Error not_trusted = ThrownError(send);
    EXPECT_TRUE(not_trusted && !not_trusted.FindByCode(kTryAgain));
    provider_.Write("http.json", R"({"authorities": "server/certificate.pem"})");
    EXPECT_EQ(Send("GET", path).status, 200u);

    provider_.server.Stop(SIGKILL);
    EXPECT_TRUE(ThrownError(send).FindByCode(kTryAgain));
    provider_.StartServer();
    EXPECT_EQ(Send("GET", path).status, 200u);
}

TEST_F(ProviderTest, BackupsAreListedAndOpened) {
    using namespace ArchiveManagement;
    auto& manager = Get<ArchiveManager>(kArchiveManagerId);
    std::vector<SliceDescription> slices;
    EXPECT_FALSE(manager.ListSlices({u"/backups/hostdeck-1.qxfx"}, {}, {}, true, slices));
    ASSERT_EQ(slices.size(), 2u);
    EXPECT_EQ(slices[1].Name, u"/backups/hostdeck-1.qxfx/2");
    EXPECT_EQ(slices[1].Time, 1766534400);
    EXPECT_EQ(slices[1].MetaInformation["slice-stream-name"], u"/backups/hostdeck-1.qxfx");

    const struct {
        Common::String uri, password, user, user_password;
        uint32_t error;
    } openings[] = {
        {u"/locked/hostdeck-1.qxfx/3", u"archive secret", u"", u"", 0},
        {u"/locked/hostdeck-1.qxfx/3", u"", u"", u"", 0x029B1396},
        {u"//nas/backups/hostdeck-1.qxfx/4", u"", u"backup", u"share secret", 0},
        {u"//nas/backups/hostdeck-1.qxfx/4", u"", u"", u"", 0x00040014},
        {u"/backups/none", u"", u"", u"", 0x00040011},
    };
    for (const auto& [uri, password, user, user_password, error] : openings) {
        std::unique_ptr<BrowsedSlice> slice;
        EXPECT_EQ(Get<ArchiveBrowser>(kArchiveBrowserId)
                      .OpenSlice(uri, password, {user, user_password}, slice)
                      .GetCode(),
                  error);
        std::shared_ptr<Common::i_dir> view;
        if (error) continue;
        EXPECT_FALSE(slice->GetView(view));
        EXPECT_TRUE(view->OpenDir(u"disk1")->OpenDir(u"home")->OpenI(u"metadata.json", 1));
    }
}

TEST_F(ProviderTest, BackupsLeadToTheirArchives) {
    using namespace ArchiveManagement;
    auto& uris = Get<BackupURIService>(kArchiveBrowserId);
    auto& manager = Get<ArchiveManagerInternal>(kArchiveBrowserId);
    auto& locations =
        Get<LocationManagement::LocationManager>(LocationManagement::kLocationManagerId);
    const Credentials share{u"backup", u"share secret"};
    const struct {
        Common::String archive, slice;
        Credentials credentials;
        uint32_t location_type;
        bool has_application;
    } backups[] = {
        {u"/backups/hostdeck-1.qxfx", u"/2", {}, 1, true},
        {u"/backups/hostdeck-101-2.qxfx", u"/6", {}, 1, false},
        {u"//nas/backups/hostdeck-1.qxfx", u"/4", share, 2, true},
        {u"avfs:/online?account=web&computer=web1&stream=host", u"&slice_offset=5", {}, 9, true},
    };
    std::set<Common::String> ids;
    for (const auto& [archive, slice, credentials, type, has_application] : backups) {
        const Common::String uri = archive + slice;
        EXPECT_EQ(uris.GetUriType(uri), URI_SLICE);
        EXPECT_EQ(uris.GetUriType(archive), URI_ARCHIVE);
        Common::String id, path;
        EXPECT_FALSE(uris.GetSliceId(uri, credentials, id));
        ids.insert(id);
        EXPECT_FALSE(uris.ResolveBackupPath(uri, credentials, {}, path));
        EXPECT_EQ(path, archive);

        std::vector<ArchiveInfo> archives;
        EXPECT_FALSE(manager.FindArchives({uri, archive}, credentials, archives));
        ASSERT_EQ(archives.size(), 1u);
        LocationManagement::LocationInfo location;
        EXPECT_FALSE(locations.FindLocationByUri(archive, credentials, 0, location));
        EXPECT_EQ(location.Descriptor.Type, type);
        ArchiveInfo resolved;
        EXPECT_FALSE(manager.ResolveArchive(location.Uri, archives[0].Name, credentials, resolved));
        EXPECT_EQ(resolved.Uri, archive);

        std::vector<SliceInfo> slices;
        EXPECT_FALSE(manager.GetSliceInfos({uri}, {}, credentials, 1, slices));
        ASSERT_EQ(slices.size(), 1u);
        const Common::String applications = slices[0].MetaInformation["aaib_metainfo"];
        EXPECT_EQ(applications.find(u"8F0372E1") != applications.npos, has_application);
    }
    EXPECT_EQ(ids.size(), std::size(backups));
}

// The outside programs, as the module runs them.
TEST_F(ProviderTest, ToolsMountBackups) {
    const auto run = [&](const std::string& command) {
        std::string output;
        const int code = Common::RunCommandCaptureOutput(
            output, "cd " + provider_.Path("lib/Tessarine") + " && ./" + command, false,
            {"AGENT_DATA=" + provider_.Path()});
        return std::to_string(code) + ' ' + output;
    };
    const auto mount = [&](const std::string& options) {
        provider_.Write("options", options);
        return run("zelvamnt --mount-cmd './post_mount.py --cont_id 101 ' --options-file " +
                   provider_.Path("options"));
    };
    const std::string device = "101/1766707200/disk1";
    const std::string folder = provider_.Path("mounts/" + device);
    const std::string mounted = "0 DEVICE:" + device + "\nMNTDIR:" + folder + '\n';
    const std::string share = "--pit\n1766707200\n--filename\nsmb://nas/backups/hostdeck-1.qxfx\n";
    EXPECT_EQ(mount(share), "1 Error 0x40014: Access is denied.\n");
    EXPECT_EQ(mount(share + "--net-user\nbackup\n--net-password\nshare secret\n"), mounted);
    EXPECT_EQ(provider_.ReadText("mounts/" + device + "/home/bob/public_html/index.html"),
              "The site of bob, backup 4\n");
    EXPECT_EQ(mount("--pit\n1766620800\n--filename\n/locked/hostdeck-1.qxfx\n--password\nx\n"),
              "1 Error 0x29B1396: The password is wrong.\n");

    const std::string script = "post_mount.py --cont_id 101 ";
    EXPECT_EQ(run(script + "--cleanup"), "0 ");
    EXPECT_EQ(run(script + "--purge --timeout 1800"), "0 ");
    EXPECT_EQ(run("post_mount.py --purge --cont_id 0"), "0 ");
    EXPECT_EQ(run(script + "--status --pit 1766707200"), mounted);
    EXPECT_EQ(run(script + "--status --pit 1"), "0 ");
    EXPECT_EQ(run("post_mount.py --purge --device " + device), "0 ");
    EXPECT_EQ(run(script + "--status --pit 1766707200"), "0 ");
}

}  // namespace
