#include "hostdeck/requests/catalogue.h"

#include <gtest/gtest.h>

#include <thread>

#include "support/agent_data.h"
#include "tasks/job_control.h"

namespace VizOdiziv::Hostdeck {
namespace {

// What is the same in all rows.
constexpr char kPlanId[] = "11111111-AAAA-4AAA-8AAA-AAAAAAAAAAAA";
constexpr char kPlan[] = R"("^Is": "Vuva::Dto::ProtectionPlan",
    "CentralizedProtectionPlan:guid": "11111111-AAAA-4AAA-8AAA-AAAAAAAAAAAA")";
constexpr char kLocalPlan[] = R"("^Is": "Vuva::Dto::ProtectionPlan",
    "ID:guid": "11111111-BBBB-4BBB-8BBB-BBBBBBBBBBBB",
    "CentralizedProtectionPlan:guid": "11111111-AAAA-4AAA-8AAA-AAAAAAAAAAAA",
    "__cache.Sources": [{"LocalID": "A1B2C3D4-1010-4101-8101-000000000101"}])";
constexpr char kProtection[] = R"("^Is": "Vuva::Dto::ItemProtection",
    "InstanceID:guid": "A1B2C3D4-1010-4101-8101-000000000101",
    "Local.PlanID:guid": "11111111-BBBB-4BBB-8BBB-BBBBBBBBBBBB",
    "LastFinishInfo.ActivityID:guid": "11111111-CCCC-4CCC-8CCC-CCCCCCCCCCCC")";
constexpr char kFinished[] = R"("^Is": "Tol::History::Plain::Activity",
    "ID:guid": "11111111-CCCC-4CCC-8CCC-CCCCCCCCCCCC", "State": 5)";
constexpr char kInstance[] = R"("^Is": "InstanceManagement::Instance",
    "ID:guid": "A1B2C3D4-1010-4101-8101-000000000101")";
constexpr char kBackup[] = R"("^Is": "Tol::History::Plain::Activity",
    "Details.CommandID:guid": "D332948D-A7A9-4E07-B76C-253DCF6E17FB",
    "Environment.InstanceID:guid": "A1B2C3D4-1010-4101-8101-000000000101",
    "Environment.CentralizedProtectionPlan:guid": "11111111-AAAA-4AAA-8AAA-AAAAAAAAAAAA")";
constexpr char kArchive[] = R"("^Is": "DMS::Cache::Archive",
    "Attributes.InstanceID": "A1B2C3D4-1010-4101-8101-000000000101")";

class CatalogueTest : public testing::Test {
protected:
    // Each as the members of an object.
    void WriteRows(const std::vector<std::string>& rows) {
        std::string json;
        for (const std::string& row : rows) json += (json.empty() ? "[{" : ",{") + row + '}';
        agent_.Write("catalogue.json", json + ']');
    }

    AgentData agent_;
    const std::unique_ptr<Canceller> canceller_ = CreateStandardCanceller();
    const Catalogue catalogue_{agent_.components, *canceller_};
    const HostdeckResource resource_ =
        MakeContainerResource("A1B2C3D4-1010-4101-8101-000000000101", "101");
};

TEST_F(CatalogueTest, FindsResourcesInPlans) {
    const std::pair<const char*, bool> cases[] = {
        {R"([{"LocalID": "x"}, {"LocalID": "vm.A1B2C3D4-1010-4101-8101-000000000101@5"}])", true},
        {R"({"Name": 5, "Items": [[{"ItemLocalIDs": "A1B2C3D4-1010-4101-8101-000000000101"}]]})",
         true},
        {R"([{"Name": "A1B2C3D4-1010-4101-8101-000000000101"}, {"LocalID": 5}, "x"])", false},
        {"[]", false},
        {"null", false},
    };
    for (const auto& [sources, is_there] : cases) {
        WriteRows({kPlan, std::string(kPlan) + R"(, "__cache.Sources": )" + sources});
        EXPECT_EQ(catalogue_.IsResourceInPlan(resource_, kPlanId), is_there) << sources;
        EXPECT_FALSE(catalogue_.IsResourceInPlan(resource_, resource_.InstanceId));
    }
}

// By the server's id of the plan, whatever its archive is called, or else by that name.
TEST_F(CatalogueTest, KnowsWhichPlansMadeBackups) {
    const std::string own = R"("A1B2C3D4-1010-4101-8101-000000000101")", other = R"("other")";
    const auto make_slice = [](int time, const std::string& instances, const char* plan,
                               const char* archive) {
        return R"("^Is": "DMS::Cache::Slice", "Attributes": {"Archive.Type": 2, "Instances": [)" +
               instances + R"(], "CreationTime:i64": )" + std::to_string(time) +
               R"(, "MetaInformation": [{"first": "raw_archive_name", "second": ")" + archive +
               R"("}], "Archive.Settings.Attributes": [{"first": "plan-id", "second": ")" + plan +
               "\"}]}";
    };
    const char kKnown[] = "11111111-BBBB-4BBB-8BBB-BBBBBBBBBBBB", kForgotten[] = "5";
    WriteRows({kLocalPlan,
               R"("^Is": "Vuva::Dto::ProtectionPlan", "ID:guid": ")" + std::string(kPlanId) + '"',
               make_slice(7, own, kKnown, "a"), make_slice(6, own, kKnown, "b"),
               make_slice(5, own, kForgotten, "a"), make_slice(4, own, kPlanId, "local"),
               make_slice(8, own + ", " + other, kKnown, "a"), make_slice(9, other, "", "c")});
    EXPECT_EQ(catalogue_.GetPlanTimes(resource_, BackupsOf::Resource),
              (PlanTimes{{kPlanId, 7}, {"a", 5}, {"local", 4}}));
    EXPECT_EQ(catalogue_.GetPlanTimes(resource_, BackupsOf::Others),
              (PlanTimes{{kPlanId, 8}, {"c", 9}}));
}

TEST_F(CatalogueTest, PrefersThePlanThatProtectsTheResource) {
    const std::string tools = R"(, "Options.BackupOptions.PrePostDataCommands": {
        "PreCommands.Command": "/usr/lib/Quorvan/Tessarine/hostdeckprecapture -x",
        "PostCommands.Command": "/usr/lib/Quorvan/Tessarine/hostdeckpostcapture"})";
    const std::string swapped_tools = R"(, "Options.BackupOptions.PrePostDataCommands": {
        "PreCommands.Command": "/usr/lib/Quorvan/Tessarine/hostdeckpostcapture",
        "PostCommands.Command": "/usr/lib/Quorvan/Tessarine/hostdeckprecapture"})";
    const std::string application = R"(, "Options.SpecificParameters.Applications":
        ["x", "8F0372E1-9FED-42C3-8F8D-664FDD223C5E"])";
    const std::string source = R"(, "OwnerID:guid": "44444444-BBBB-4BBB-8BBB-BBBBBBBBBBBB",
        "__cache.Sources": [{"LocalID": "A1B2C3D4-1010-4101-8101-000000000101"}])";
    const std::string ids[] = {
        "11111111-BBBB-4BBB-8BBB-BBBBBBBBBBBB", "22222222-BBBB-4BBB-8BBB-BBBBBBBBBBBB",
        "33333333-BBBB-4BBB-8BBB-BBBBBBBBBBBB", "44444444-BBBB-4BBB-8BBB-BBBBBBBBBBBB"};
    const auto make_plan = [&](int number, const std::string& more) {
        return kPlan + more + R"(, "ID:guid": ")" + ids[number] + '"';
    };

    WriteRows({make_plan(0, swapped_tools), make_plan(1, tools), make_plan(2, application),
               make_plan(3, tools + source)});
    const auto found = catalogue_.FindLocalPlans(resource_, kPlanId);
    ASSERT_EQ(found.size(), std::size(ids));
    for (int i = 0; i < 4; ++i) EXPECT_EQ(found[i].Id.ToString(), ids[3 - i]);
    EXPECT_EQ(found[0].Owner.ToString(), ids[3]);
}

TEST_F(CatalogueTest, TellsHowBackupsWent) {
    const std::string good = R"(, "Period.FinishTime:i64": 7, "CompletionResult:error": "")";
    const std::string bad = R"(, "Period.FinishTime:i64": 7, "CompletionResult:error": "0x10 X")";
    const std::string runs = R"(, "State": 1, "NextBackupTime.Time:i64": 9)";
    const struct {
        std::string protection, activity;
        int32_t status;
        int64_t last;
    } cases[] = {
        {"", good, BackupInfo::kSucceeded, 7}, {"", bad, BackupInfo::kFailed, 7},
        {runs, bad, BackupInfo::kRunning, 7},  {"", "", BackupInfo::kSucceeded, 0},
        {runs, "", BackupInfo::kSucceeded, 0},  // "runs" counts from the second one on
    };
    for (const auto& [protection, activity, status, last] : cases) {
        WriteRows({kLocalPlan, kProtection + protection, kFinished + activity});
        BackupInfo info;
        EXPECT_TRUE(catalogue_.GetBackupInfoFromItemProtection(resource_, kPlanId, info).IsOk());
        EXPECT_EQ(info.Status, status) << protection << activity;
        EXPECT_EQ(info.LastBackup, last);
        EXPECT_EQ(info.NextBackup, protection.empty() ? 0 : 9);
        EXPECT_EQ(info.LastError.GetCode(), activity == bad ? 0x10u : 0u);
    }
}

TEST_F(CatalogueTest, WantsOneInstance) {
    BackupInfo info;
    WriteRows({kInstance});
    EXPECT_TRUE(catalogue_.GetBackupInfoFromInstance(resource_, info).IsOk());
    EXPECT_TRUE(info.Name.empty() && !info.LastBackup && !info.NextBackup);
    WriteRows({kArchive});
    EXPECT_EQ(catalogue_.GetBackupInfoFromInstance(resource_, info).Code, kInternalError);
}

TEST_F(CatalogueTest, FollowsTheBackupThatRuns) {
    const std::string runs = kProtection + std::string(R"(, "State": 1)");
    const std::string done = kBackup + std::string(R"(, "Progress.Current": 100, "State": 5)");
    const std::string open = kBackup + std::string(R"(, "Progress.Current": 42, "State": 2)");
    const std::string id = R"(, "ID:guid": "11111111-DDDD-4DDD-8DDD-DDDDDDDDDDDD")";
    const std::string later = kBackup + id + R"(, "Progress.Current": 43, "State": 2)";
    const std::pair<std::vector<std::string>, int32_t> cases[] = {
        {{runs, done, open}, 42},        {{runs, done}, -1},
        {{runs, kBackup}, -1},           {{runs, open + id, later}, 42},  // it comes twice
        {{runs, open, open}, -1},         // one was left open by a power cut
        {{kProtection, done, open}, -1},  // and so was this one
    };
    for (auto [rows, progress] : cases) {
        rows.push_back(kLocalPlan);
        WriteRows(rows);
        EXPECT_EQ(catalogue_.GetBackupProgressFromActivity(resource_, kPlanId), progress);
    }
}

TEST_F(CatalogueTest, PrefersWhatItsOwnPlanMadeAndCanBeReached) {
    const auto make_slice = [](const char* time, const std::string& location, const char* plan) {
        return R"("^Is": "DMS::Cache::Slice", "Attributes": {"Archive.Type": 2,
            "Instances": ["A1B2C3D4-1010-4101-8101-000000000101"], "CreationTime:i64": )" +
               std::string(time) + R"(, "ID": ")" + location +
               R"(", "MetaInformation": [{"first": "slice-stream-name", "second": ")" + location +
               R"("}], "Archive.Settings.Attributes": [{"first": "plan-id", "second": ")" + plan +
               "\"}]}";
    };
    const char kOther[] = "11111111-BBBB-4BBB-8BBB-BBBBBBBBBBBB";  // protects the resource, too
    const char kOwn[] = "22222222-BBBB-4BBB-8BBB-BBBBBBBBBBBB";
    WriteRows({kLocalPlan,
               R"("^Is": "Vuva::Dto::ProtectionPlan", "ID:guid": ")" + std::string(kOwn) +
                   R"(", "Options.SpecificParameters.Applications":
                   ["8F0372E1-9FED-42C3-8F8D-664FDD223C5E"])",
               make_slice("5", "/a", ""), make_slice("7", "tape:2", kOwn),
               make_slice("7", "/b", ""), make_slice("7", "/c", kOther),
               make_slice("7", "/d", kOwn), make_slice("7", "/e", kOwn)});
    std::string order;
    for (const FoundBackup& backup : catalogue_.GetBackupsOfTime(resource_, 7))
        order += Common::Utf8FromUtf16(backup.Archive);
    EXPECT_EQ(order, "/d/etape:2/c/b");
    EXPECT_TRUE(catalogue_.GetBackupsOfTime(resource_, 8).empty());
}

// Those of one archive may have its id.
TEST_F(CatalogueTest, TakesABackupThatComesTwiceForOne) {
    const auto make_slice = [](const char* time, const char* uri) {
        return R"("^Is": "DMS::Cache::Slice", "Attributes": {"Archive.Type": 2,
            "Instances": ["A1B2C3D4-1010-4101-8101-000000000101"], "ID": "/a",
            "CreationTime:i64": )" +
               std::string(time) + R"(, "SliceUri": ")" + uri + "\"}";
    };
    WriteRows({make_slice("5", "/a/1"), make_slice("5", "/a/1"), make_slice("5", "/a/2"),
               make_slice("5", "/a/1"), make_slice("5", "/a/2"), make_slice("7", "/a/1")});
    EXPECT_EQ(catalogue_.GetSlicesForResource(resource_).size(), 3u);
}

TEST_F(CatalogueTest, FindsLocationsFromTheInnermostOutwards) {
    std::vector<std::string> rows;
    for (const char* uri : {"/", "//nas/backups", "smb://NAS/backups/web1", "//nas/backups/web",
                            "smb://nas/backups/"})
        rows.push_back(R"("^Is": "DMS::BackupLocation", "ID.StorageUri": ")" + std::string(uri) +
                       '"');
    WriteRows(rows);
    const std::vector<Common::String> outer = {u"smb://nas/backups/", u"//nas/backups", u"/"};
    EXPECT_EQ(catalogue_.GetStorageUrisForSlice(u"//nas/backups/web2/a.qxfx"), outer);
    std::vector<Common::String> all = outer;
    all.insert(all.begin(), u"smb://NAS/backups/web1");
    EXPECT_EQ(catalogue_.GetStorageUrisForSlice(u"//nas/backups/web1/a.qxfx"), all);
}

// An agent that hands over all objects twice, on many threads.
class BusyAgent final : public Core::ComponentContainer,
                        public Core::Component,
                        public Common::DynamicCasterImpl,
                        public Dml::PostOffice,
                        public Dml::ObjectRegistry {
public:
    BusyAgent() {
        RegisterInterface<Dml::PostOffice>(*this);
        RegisterInterface<Dml::ObjectRegistry>(*this);
    }
    uint32_t GetVersion() override { return 1; }
    Core::Component* GetComponent(uint32_t) override { return this; }

    std::shared_ptr<Async::Job> Report(Dml::RequestOrigin, const Dml::Query&,
                                       const std::shared_ptr<Dml::ReportReader>& reader,
                                       Async::ActionHandler& handler) override {
        {
            std::vector<std::jthread> threads;
            for (int i = 0; i < 8; ++i)
                threads.emplace_back([&, i] {
                    for (uint32_t id = 0; id < 1000; ++id) {
                        Por::Unit object;
                        object["ID"] = id + i / 2 * 1000;
                        reader->Read(object);
                    }
                });
        }
        handler.Completed({});
        return nullptr;
    }
};

TEST_F(CatalogueTest, TakesObjectsFromManyThreadsAndEachOnce) {
    BusyAgent agent;
    EXPECT_EQ(Catalogue(agent, *canceller_).CollectReport({}, {"ID"}).size(), 4000u);
}

TEST_F(CatalogueTest, CountsWhatIsInTheCloud) {
    const std::string online = R"(, "Attributes.Location.ID": "avfs:/online?account=a&computer=b")";
    const std::string kept = R"(, "Attributes.Deleted": false, "Attributes.Size:u64": 5000000000)";
    WriteRows({
        kArchive + online + kept,
        kArchive + online + kept,
        kArchive + online + R"(, "Attributes.Deleted": false)",
        kArchive + online + R"(, "Attributes.Deleted": true, "Attributes.Size:u64": 1)",
        kArchive + kept + R"(, "Attributes.Location.ID": "/backups")",
        kArchive + kept,
    });
    EXPECT_EQ(catalogue_.GetCloudArchivesTotalSize(resource_), 10'000'000'000u);

    agent_.Write("catalogue.json", "[");
    EXPECT_THROW(catalogue_.GetCloudArchivesTotalSize(resource_), Common::Error) << "nobody knows";
}

}  // namespace
}  // namespace VizOdiziv::Hostdeck
