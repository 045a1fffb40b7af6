#include "hostdeck/requests/catalogue.h"

#include <gtest/gtest.h>

#include "support/agent_data.h"

namespace VizOdiziv::Hostdeck {
namespace {

// What is the same in all rows.
constexpr char kPlanId[] = "11111111-AAAA-4AAA-8AAA-AAAAAAAAAAAA";
constexpr char kLocalPlanId[] = "11111111-BBBB-4BBB-8BBB-BBBBBBBBBBBB";
constexpr char kPlan[] = R"("^Is": "Vuva::Dto::ProtectionPlan",
    "CentralizedProtectionPlan:guid": "11111111-AAAA-4AAA-8AAA-AAAAAAAAAAAA")";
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
    const Catalogue catalogue_{agent_.components};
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
        EXPECT_FALSE(catalogue_.IsResourceInPlan(resource_, kLocalPlanId));
    }
}

TEST_F(CatalogueTest, PrefersPlansOfTheApplication) {
    const std::string tools = R"(, "Options.BackupOptions.PrePostDataCommands": {
        "PreCommands.Command": "/usr/lib/Quorvan/Tessarine/hostdeckprecapture -x",
        "PostCommands.Command": "/usr/lib/Quorvan/Tessarine/hostdeckpostcapture"})";
    const std::string swapped_tools = R"(, "Options.BackupOptions.PrePostDataCommands": {
        "PreCommands.Command": "/usr/lib/Quorvan/Tessarine/hostdeckpostcapture",
        "PostCommands.Command": "/usr/lib/Quorvan/Tessarine/hostdeckprecapture"})";
    const std::string application = R"(, "Options.SpecificParameters.Applications":
        ["x", "8F0372E1-9FED-42C3-8F8D-664FDD223C5E"])";
    const std::string id = R"(, "ID:guid": "11111111-BBBB-4BBB-8BBB-BBBBBBBBBBBB")";

    WriteRows({kPlan, kPlan + swapped_tools + id});
    EXPECT_EQ(catalogue_.FindLocalPlanId(kPlanId), "");
    WriteRows({kPlan, kPlan + tools + id});
    EXPECT_EQ(catalogue_.FindLocalPlanId(kPlanId), kLocalPlanId);
    WriteRows({kPlan + tools, kPlan + application + id});
    EXPECT_EQ(catalogue_.FindLocalPlanId(kPlanId), kLocalPlanId);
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
        WriteRows({kProtection + protection, kFinished + activity});
        BackupInfo info;
        EXPECT_TRUE(
            catalogue_.GetBackupInfoFromItemProtection(resource_, kLocalPlanId, info).IsOk());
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
    WriteRows({kInstance, kInstance});
    EXPECT_EQ(catalogue_.GetBackupInfoFromInstance(resource_, info).Code, kInternalError);
}

TEST_F(CatalogueTest, FollowsTheBackupThatRuns) {
    const std::string progress = R"(, "Progress.Current": )";
    WriteRows({kBackup, kBackup + progress + R"(100, "State": 5)"});
    EXPECT_EQ(catalogue_.GetBackupProgressFromActivity(resource_, kPlanId), -1);
    WriteRows(
        {kBackup + progress + R"(100, "State": 5)", kBackup + progress + R"(42, "State": 2)"});
    EXPECT_EQ(catalogue_.GetBackupProgressFromActivity(resource_, kPlanId), 42);
}

TEST_F(CatalogueTest, PrefersTheCopyThatCanBeReached) {
    const auto make_slice = [](const std::string& time, const std::string& location) {
        return R"("^Is": "DMS::Cache::Slice", "Attributes": {"Archive.Type": 2,
            "Instances": ["A1B2C3D4-1010-4101-8101-000000000101"], "CreationTime:i64": )" +
               time + R"(, "ID": ")" + location +
               R"(", "MetaInformation": [{"first": "slice-stream-name", "second": ")" + location +
               "\"}]}";
    };
    WriteRows({make_slice("5", "tape:1"), make_slice("7", "tape:2"), make_slice("7", "/backups"),
               make_slice("7", "/others")});
    const auto rows = catalogue_.GetSlicesForResource(resource_);
    const std::pair<int64_t, const char16_t*> cases[] = {
        {5, u"tape:1"}, {7, u"/backups"}, {8, u""}};
    for (const auto& [time, location] : cases)
        EXPECT_EQ(FindItemByCreationTime(rows, time)[".Attributes.ID"].GetValue<Common::String>({}),
                  location);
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
