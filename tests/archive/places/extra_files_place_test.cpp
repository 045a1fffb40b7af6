#include "archive/places/extra_files_place.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

#include "archive/items/open_parameters.h"
#include "archive/places/archive_manager_lock.h"
#include "archive/places/messages.h"
#include "core/file/read_all_text.h"
#include "support/agent_data.h"
#include "support/blocked_call.h"
#include "support/thrown_error.h"

// All clocks of this program.
static std::atomic<int> g_seconds_ahead = 0;
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
    const int result = syscall(SYS_clock_gettime, clock, time);
    time->tv_sec += g_seconds_ahead;
    return result;
}

namespace VizOdiziv {
namespace {

using namespace ArchiveManagement;
using Common::Error;
using Common::String;

constexpr char kApplication[] = "8F0372E1-9FED-42C3-8F8D-664FDD223C5E";
constexpr uint32_t kReadOnly = 0x15E0006, kUnsupported = 0x15D0016;

// The backup /backups/site/1, opened by the user "anna".
class ExtraFilesPlaceTest : public testing::Test {
protected:
    ExtraFilesPlaceTest() {
        const std::string folder = std::string("backups/1.applications/") + kApplication;
        std::filesystem::create_directories(agent_.folder + "/" + folder);
        std::filesystem::create_directories(agent_.folder + "/backups/1/disk1/home");
        agent_.Write(folder + "/metadata.sqlite", "the items");
        agent_.Write("backups/1.json", R"({"uri": "/backups/site/1", "stream": "/backups/site",
            "userName": "anna", "userPassword": "secret", "password": "of the archive"})");
    }

    std::shared_ptr<SliceAccessor> OpenSlice(const String& password = u"of the archive") {
        SliceAccessParameters parameters{
            u"/backups/site/1", {u"anna", u"secret"}, password, &agent_.components, {}};
        SetOpenRealSlice(parameters.Options, true);
        return CreateSliceAccessor(parameters);
    }

    std::unique_ptr<ArchivePlace> OpenPlace(std::shared_ptr<SliceAccessor> slice,
                                            uint32_t mode = MODE_READ,
                                            LockMode lock_mode = LockMode::ArchiveManager,
                                            std::shared_ptr<Canceller> canceller = nullptr) {
        const auto strategy = CreateRawArchiveAccessEnvironmentOverAaib(
                                  kApplication, slice, agent_.components, nullptr, lock_mode)
                                  ->CreateArchivePlaceAccessStrategy(u"/backups", {});
        strategy->RegisterName(u"site", u"any");
        return strategy->GetArchivePlaceAccessorFactory()->CreateAccessor()->Open(
            u"any", mode, {}, canceller, nullptr);
    }

    std::unique_ptr<ArchiveLock> CreateLock() {
        return CreateArchiveManagerLockFactory(agent_.components,
                                               std::make_shared<ArchiveNameResolver>(), u"/backups",
                                               {}, false)
            ->CreateLock(u"site");
    }
    bool IsLocked() { return !CreateLock()->TryLock(EXCLUSIVE_LOCK); }

    AgentData agent_;
};

TEST_F(ExtraFilesPlaceTest, ShowsTheFilesUntilItIsClosed) {
    const auto place = OpenPlace(OpenSlice(), MODE_READ | MODE_FLAG_NEW_FORMAT);
    const auto name = place->FindStorageProperty(u"SqliteRanked.meta");
    ASSERT_TRUE(name);
    EXPECT_EQ(Common::ReadAllBytes(*place->OpenForRead(*name, 0)), "the items");
    EXPECT_TRUE(place->DoesExist(*name));
    EXPECT_FALSE(place->DoesExist(u"other"));
    for (const String other : {u"other", u"../1.json", u"../../1.json"})
        EXPECT_TRUE(ThrownError([&] { place->OpenForRead(other, 0); }));
    EXPECT_TRUE(IsLocked());
    place->Commit({}, false);
    EXPECT_EQ(ThrownError([&] { place->Commit({}, false); }).GetCode(), 0x15E0025u);
    place->Close();
    EXPECT_FALSE(IsLocked());
}

TEST_F(ExtraFilesPlaceTest, WaitsForTheArchiveForHalfAMinuteUnlessItIsCancelled) {
    const auto lock = CreateLock();
    lock->Lock(EXCLUSIVE_LOCK);
    const std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    Error error;
    const auto open = [&] {
        error = ThrownError(
            [&] { OpenPlace(OpenSlice(), MODE_READ, LockMode::ArchiveManager, canceller); });
    };
    auto waiting = BlockedCall(open);
    g_seconds_ahead = 29;
    usleep(200'000);  // it asks again
    EXPECT_EQ(waiting.wait_for(std::chrono::seconds(0)), std::future_status::timeout);
    g_seconds_ahead = 30;
    waiting.get();
    g_seconds_ahead = 0;
    EXPECT_EQ(error.GetCode(), Messages::ArchiveLocked.code);
    EXPECT_EQ(error.GetReason().GetCode(), Messages::ArchiveAlreadyLocked.code);

    canceller->Cancel();
    open();
    EXPECT_EQ(error.GetCode(), Messages::Canceled.code);
}

TEST_F(ExtraFilesPlaceTest, ChangesNothing) {
    const auto slice = OpenSlice();
    for (const uint32_t mode : {MODE_APPEND, MODE_MODIFY, MODE_APPEND_NEW, MODE_APPEND_CHANGES}) {
        EXPECT_EQ(ThrownError([&] { OpenPlace(slice, mode); }).GetCode(), kReadOnly);
        EXPECT_FALSE(IsLocked());
    }
    const auto place = OpenPlace(slice, MODE_READ, LockMode::None);
    EXPECT_FALSE(IsLocked());
    const struct {
        std::function<void()> call;
        uint32_t code;
    } calls[] = {
        {[&] { place->OpenForWrite(u"metadata.sqlite", 0); }, kReadOnly},
        {[&] { place->OpenForReadWrite(u"metadata.sqlite", 0); }, kReadOnly},
        {[&] { place->Rename(u"metadata.sqlite", u"b"); }, kReadOnly},
        {[&] { place->Delete(u"metadata.sqlite"); }, kReadOnly},
        {[&] { place->DeleteAll(); }, kReadOnly},
        {[&] { place->GetUri(); }, kUnsupported},
        {[&] { place->GetTapeSliceEnumerator(); }, kUnsupported},
    };
    for (const auto& [call, code] : calls) EXPECT_EQ(ThrownError(call).GetCode(), code);
}

TEST_F(ExtraFilesPlaceTest, OpensTheBackupWhenItIsNeeded) {
    const auto slice = OpenSlice(u"wrong");
    const auto place = OpenPlace(slice);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(ThrownError([&] { place->DoesExist(u"metadata.sqlite"); }).GetCode(), 0x29B1396u);
    EXPECT_TRUE(ThrownError([&] { slice->OpenRootDirectory(); }));

    const auto opened = OpenSlice();
    EXPECT_TRUE(opened->OpenRootDirectory()->OpenDir(u"disk1")->OpenDir(u"home"));
    EXPECT_EQ(opened->GetVolumes().at(0).VolumeId, u"disk1");
    EXPECT_EQ(opened->GetBackup(), opened->GetBackup());
}

// Its only file cannot be opened.
struct FailingBackup final : SliceAccessor, BackupContents, ExtraFiles {
    std::shared_ptr<Common::i_dir> OpenRootDirectory() override { return nullptr; }
    std::vector<VolumeRecord> GetVolumes() override { return {}; }
    std::shared_ptr<BackupContents> GetBackup() override {
        return std::shared_ptr<BackupContents>(std::shared_ptr<void>(), this);
    }
    Error GetExtraFiles(const std::string&, std::shared_ptr<ExtraFiles>& files) override {
        files = std::shared_ptr<ExtraFiles>(std::shared_ptr<void>(), this);
        return {};
    }
    Error OpenDataSet(const std::string&, std::shared_ptr<SectionReader>&) override { return {}; }
    Error GetDocumentReader(std::shared_ptr<DocumentReader>&) override { return {}; }
    Error OpenFile(const String&, std::unique_ptr<Common::ri_file>&) override {
        return Error(5).AddReason(Error(code));
    }

    uint32_t code = 0x40011;
};

TEST_F(ExtraFilesPlaceTest, AFileIsNotAbsentWhenItCannotBeRead) {
    const auto backup = std::make_shared<FailingBackup>();
    const auto place = OpenPlace(backup);
    EXPECT_FALSE(place->DoesExist(u"a"));
    for (const uint32_t code : {0x15E001F, 0x4001F4, 0x40001}) {
        backup->code = code;
        EXPECT_TRUE(ThrownError([&] { place->DoesExist(u"a"); }).FindByCode(code));
    }
}

}  // namespace
}  // namespace VizOdiziv
