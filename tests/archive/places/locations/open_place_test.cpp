#include "archive/places/locations/open_place.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "archive/items/open_parameters.h"
#include "archive/places/locations/location_settings.h"
#include "archive/places/locations/tape_slices.h"
#include "archive/places/raw_stream_place.h"
#include "core/file/messages.h"
#include "core/text/string_utils.h"
#include "io/enumerators.h"
#include "platform/agent/folder_location.h"
#include "support/folder_locks.h"
#include "support/place_backup.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"
#include "support/watched_canceller.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::Guid;
using Common::String;
using Names = std::vector<std::string>;

// A tape whose streams are files of a folder. "2.site" is the second one of the archive "site" and
// stands for it, also where that is asked for as "SITE".
class FolderTape final : public Backup::BackupLocation,
                         public Backup::LocationTraits,
                         public Backup::MultiFullArchiveFactory,
                         public Backup::MultiFullArchive {
public:
    explicit FolderTape(const std::string& path) : path_(path), folder_(OpenFolderLocation(path)) {}

    void SetBackupOptions(const Backup::BackupOptions& options) override {
        folder_->SetBackupOptions(options);
    }
    Backup::BackupOptions GetBackupOptions() override { return folder_->GetBackupOptions(); }
    String GetUri() override { return u"atis:/tape"; }
    String GetPath() override { return GetUri(); }
    std::shared_ptr<Backup::LocationTraits> GetTraits() override { return Copy(); }
    std::shared_ptr<Backup::LocationFolder> GetFolder() override { return folder_->GetFolder(); }
    std::shared_ptr<Common::rio_dir> GetRootDirectory() override { return nullptr; }
    std::unique_ptr<Backup::Impl::ArchiveData> CreateArchiveData(const String& name) override {
        String stream = FindNewestStream(name).value_or(u"0." + name);
        ++stream[0];
        return folder_->CreateArchiveData(stream);
    }
    std::unique_ptr<Backup::Impl::ArchiveData> OpenArchiveData(const String& name) override {
        return folder_->OpenArchiveData(FindNewestStream(name).value_or(name));
    }
    std::shared_ptr<Backup::ListedArchive> FindArchive(const String&, const String&) override {
        return nullptr;
    }
    std::unique_ptr<BackupLocation> Clone() override { return std::make_unique<FolderTape>(path_); }
    std::shared_ptr<void> GetInterface(uint32_t id) override {
        if (id != Backup::MultiFullArchiveFactory::kId) return nullptr;
        return std::shared_ptr<Backup::MultiFullArchiveFactory>(Copy());
    }

    bool IsTape() override { return true; }
    bool IsNewFormatLocation() override { return false; }
    bool SupportsOnlyNewFormat() override { return false; }

    std::shared_ptr<Backup::MultiFullArchive> OpenArchive(const String& name) override {
        const auto stream = FindNewestStream(name);
        if (!stream) return nullptr;
        auto archive = Copy();
        archive->name_ = stream->substr(2);
        return archive;
    }
    String GetName() override { return name_; }
    std::map<String, String> GetArchiveInfo() override { return {{u"resource-name", u"server"}}; }
    std::shared_ptr<DataEnumerator<String>> EnumMultiFullArchiveStreamIDs() override {
        return MakeContainerEnumerator(std::vector<String>{*FindNewestStream(name_)});
    }
    std::shared_ptr<DataEnumerator<Guid>> EnumSlices() override {
        return MakeContainerEnumerator(std::vector<Guid>{{2}, {1}});
    }

private:
    std::shared_ptr<FolderTape> Copy() const { return std::make_shared<FolderTape>(path_); }

    std::optional<String> FindNewestStream(const String& archive) const {
        std::optional<String> newest;
        for (const auto& file : std::filesystem::directory_iterator(path_)) {
            const String stream = Common::Utf16FromUtf8(file.path().filename());
            if (Common::EqualsIgnoreCase(stream.substr(2), archive))
                newest = std::max(newest, std::optional(stream));
        }
        return newest;
    }

    const std::string path_;
    const std::unique_ptr<BackupLocation> folder_;
    String name_;
};

struct ArchiveManager final : ArchiveManagement::BackupApiFacade {
    std::shared_ptr<Backup::BackupLocation> OpenLocation(
        const String&, const Common::Credentials&, std::unique_ptr<Backup::BackupOptions> options,
        const Backup::OperationSettings&,
        const Common::Ref<ArchiveManagement::Messenger>&) override {
        if (IsTape)
            Location = std::make_shared<FolderTape>(Folder.Path());
        else
            Location = OpenFolderLocation(Folder.Path());
        if (options) Location->SetBackupOptions(*options);
        return Location;
    }
    std::unique_ptr<Backup::BackupOptions> CreateBackupOptions() override {
        return std::make_unique<Backup::BackupOptions>();
    }
    Common::Ref<ArchiveManagement::Messenger> CreateMessenger(uint32_t) override {
        return Common::Ref<ArchiveManagement::Messenger>(new ArchiveManagement::Messenger);
    }

    Names GetFiles() const {
        Names names;
        for (const auto& entry : std::filesystem::directory_iterator(Folder.Path()))
            names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }

    const TemporaryFolder Folder;
    bool IsTape = false;
    std::shared_ptr<Backup::BackupLocation> Location;
};

class PlaceAccessors : public testing::Test {
protected:
    std::unique_ptr<ArchivePlace> Open(uint32_t mode,
                                       const ArchiveOpenParameters& parameters = {}) {
        return CreateArchivePlaceOverBackupLocationAccessorFactory(
                   manager_, u"/somewhere", {}, locks_, CreateDefaultMessengerFactory(),
                   [this](ArchivePlace&, const String& name) { removed_ = name; })
            ->CreateAccessor()
            ->Open(name_, mode, parameters, canceller_, nullptr);
    }

    ArchiveManager manager_;
    String name_ = u"site";
    std::shared_ptr<Canceller> canceller_ = CreateStandardCanceller();
    std::shared_ptr<AppArchiveLockFactory> locks_ = CreateArchiveNullLockFactory();
    String removed_;
};

TEST_F(PlaceAccessors, FoldersHaveAFileForEachStream) {
    WriteBackup(*Open(MODE_APPEND), "one");
    const auto place = Open(MODE_READ);
    EXPECT_EQ(ReadStream(*place, u"new"), "one");
    EXPECT_FALSE(place->IsCloudOrTapeLocation());
    EXPECT_GT(manager_.GetFiles().size(), 2u);
    EXPECT_EQ(manager_.Location->GetBackupOptions().Enumeration, 0u);
}

// As a share may miss them. Writers would lose the streams for good, others only for the moment.
TEST_F(PlaceAccessors, WritersWaitForFilesThatAreMissing) {
    WriteBackup(*Open(MODE_APPEND), "one");
    const std::filesystem::path folder = manager_.Folder.Path();
    const TemporaryFolder elsewhere;
    const auto move = [](const std::filesystem::path& from, const std::filesystem::path& to) {
        for (const auto& file : std::filesystem::directory_iterator(from))
            if (file.path().filename().string().find('-') != std::string::npos)  // of a GUID
                std::filesystem::rename(file, to / file.path().filename());
    };
    int questions = 0;
    const struct {
        uint32_t mode;
        bool come_back, may_be_deleted;
    } cases[] = {{MODE_READ, false, false},
                 {MODE_MODIFY, true, false},
                 {MODE_MODIFY, false, false},
                 {MODE_READ, false, true},
                 {MODE_MODIFY, true, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        if (c.may_be_deleted) std::filesystem::remove(folder / "site_gen.qxf");
        canceller_ = std::make_shared<WatchedCanceller>([&] {
            if (++questions == 3 && c.come_back) move(elsewhere.Path(), folder);
        });
        const auto place = Open(c.mode);
        move(folder, elsewhere.Path());
        questions = 0;
        EXPECT_EQ(place->DoesExist(u"new"), c.come_back || !c.may_be_deleted);
        EXPECT_EQ(!ThrownError([&] { ReadStream(*place, u"new"); }), c.come_back);
        EXPECT_EQ(questions != 0, c.mode != MODE_READ);
        questions = 0;
        EXPECT_EQ(!ThrownError([&] { ReadStream(*place, u"log"); }), c.come_back);
        EXPECT_EQ(questions, 0) << "once for all files";
        move(elsewhere.Path(), folder);
    }

    canceller_ = std::make_shared<WatchedCanceller>([] { throw Error(Messages::Canceled); });
    const auto place = Open(MODE_MODIFY);
    move(folder, elsewhere.Path());
    EXPECT_EQ(ThrownError([&] { place->DoesExist(u"new"); }).GetCode(), Messages::Canceled.code);
}

TEST_F(PlaceAccessors, NewArchivesHaveTheirStreamsAsTheyAre) {
    ArchiveOpenParameters parameters;
    parameters.OpenFlag = true;
    const auto place = Open(MODE_APPEND, parameters);
    WriteStream(*place->OpenForWrite(u"site.qxfx.meta", STREAM_NEW_FORMAT | STREAM_CACHED), "text");
    EXPECT_EQ(manager_.GetFiles(), Names{"site.qxfx.meta"});
    EXPECT_EQ(ReadStream(*place, u"site.qxfx.meta"), "text");
    place->Rename(u"site.qxfx.meta", u"other");
    EXPECT_FALSE(place->DoesExist(u"site.qxfx.meta"));
    place->Commit({}, true);
    EXPECT_TRUE(place->DeleteAll());
    EXPECT_EQ(removed_, u"site.qxfx");
    EXPECT_EQ(ThrownError([&] { Open(MODE_READ, parameters)->Delete(u"other"); }).GetCode(),
              0x15E0006u);
}

TEST_F(PlaceAccessors, TapesHaveOneFileForAnArchive) {
    manager_.IsTape = true;
    ArchiveOpenParameters parameters;
    parameters.WriteOptions.emplace();
    parameters.WriteOptions->TapeOptions.emplace();
    parameters.WriteOptions->TapeOptions->TapeSetNamePattern = u"[Resource Name] [Backup Type]";
    WriteBackup(*Open(MODE_APPEND, parameters), "one");
    WriteBackup(*Open(MODE_APPEND, parameters), "two");
    EXPECT_EQ(manager_.GetFiles(), Names{"1.site"});
    EXPECT_EQ(manager_.Location->GetBackupOptions().TapeSetName, u"server full");

    const auto place = Open(MODE_READ);
    EXPECT_EQ(ReadStream(*place, u"new"), "two");
    EXPECT_TRUE(place->IsCloudOrTapeLocation());
    std::vector<Guid> ids{{3}};
    place->GetTapeSliceEnumerator()->GetSliceIds(u"site", ids);
    EXPECT_EQ(ids, (std::vector<Guid>{{1}, {2}, {3}}));
    EXPECT_EQ(
        ThrownError([&] { place->GetTapeSliceEnumerator()->GetSliceIds(u"x", ids); }).GetCode(),
        0x1650012u);

    parameters.WriteOptions->CopiesReferencedItems = true;
    EXPECT_EQ(ThrownError([&] { Open(MODE_APPEND, parameters); }).GetCode(), 0x1650014u);
}

TEST_F(PlaceAccessors, TapesKeepTheirBackupsWhenAFullOneFails) {
    manager_.IsTape = true;
    WriteBackup(*Open(MODE_APPEND), "one");
    {
        const auto place = Open(MODE_APPEND_NEW);
        WriteStream(*place->OpenForWrite(u"new", 0), "lost");
        EXPECT_EQ(manager_.GetFiles(), Names({"1.site", "2.site"}));
    }
    EXPECT_EQ(manager_.GetFiles(), Names{"1.site"});
    EXPECT_EQ(ReadStream(*Open(MODE_READ), u"new"), "one");
}

TEST_F(PlaceAccessors, TapesGoOnWithAnArchiveHoweverItsNameIsSpelled) {
    manager_.IsTape = true;
    WriteBackup(*Open(MODE_APPEND), "one");
    name_ = u"SITE";
    const auto place = Open(MODE_APPEND);
    EXPECT_EQ(manager_.GetFiles(), Names{"1.site"});
    EXPECT_EQ(ReadStream(*place, u"new"), "one");
}

TEST_F(PlaceAccessors, KeepTheLockThatTheyTake) {
    const TemporaryFolder folder;
    locks_ = std::make_shared<FolderLocks>(folder.Path());
    ArchiveOpenParameters tape, new_format;
    tape.WriteOptions.emplace().TapeOptions.emplace();
    new_format.OpenFlag = true;
    EXPECT_TRUE(ThrownError([&] { Open(MODE_READ); })) << "there is no archive";
    EXPECT_TRUE(locks_->CreateLock(u"site")->TryLock(EXCLUSIVE_LOCK));
    for (const auto& [is_tape, parameters] :
         {std::pair(true, tape), {false, {}}, {false, new_format}}) {
        manager_.IsTape = is_tape;
        const auto lock = locks_->CreateLock(u"site");
        for (const uint32_t mode : {MODE_APPEND, MODE_MODIFY, MODE_READ}) {
            const auto place = Open(mode, parameters);
            EXPECT_EQ(lock->TryLock(WRITE_LOCK), mode == MODE_READ) << is_tape << mode;
            lock->Lock(NO_LOCK);
            EXPECT_FALSE(lock->TryLock(EXCLUSIVE_LOCK)) << is_tape << mode;
            if (mode == MODE_APPEND) WriteBackup(*place, "text");
        }
    }
}

TEST_F(PlaceAccessors, ServeArchiveDataThatIsOpen) {
    const std::shared_ptr<Backup::Impl::ArchiveData> data =
        OpenFolderLocation(manager_.Folder.Path())->CreateArchiveData(u"site.qxf");
    const auto open = [&](uint32_t mode, bool exists) {
        return CreateArchivePlaceOverArchiveDataAccessorFactory(data, exists,
                                                                CreateArchiveNullLockFactory(), {})
            ->CreateAccessor()
            ->Open(u"another", mode, {}, CreateStandardCanceller(), nullptr);
    };
    WriteBackup(*open(MODE_APPEND, false), "one");
    EXPECT_TRUE(std::filesystem::exists(manager_.Folder.Path() / "site_dup.qxf"));
    const Error error = ThrownError([&] { WriteBackup(*open(MODE_APPEND, false), "two"); });
    EXPECT_EQ(error.GetCode(), 0x1650008u) << "it exists by now";
    EXPECT_EQ(ReadStream(*open(MODE_READ, true), u"new"), "one");
}

// They could be volumes of one archive.
TEST_F(PlaceAccessors, KeepArchivesApartWhoseNamesEndInNumbers) {
    const String names[] = {u"site1", u"site", u"site0", u"site2", u"site10"};
    for (const std::string backup : {"one ", "two "})
        for (const String& name : names) {
            const std::shared_ptr<Backup::Impl::ArchiveData> data =
                OpenFolderLocation(manager_.Folder.Path())->CreateArchiveData(name + u".qxf");
            WriteBackup(*CreateArchivePlaceOverArchiveDataAccessorFactory(
                             data, backup == "two ", CreateArchiveNullLockFactory(), {})
                             ->CreateAccessor()
                             ->Open(u"another", MODE_APPEND, {}, canceller_, nullptr),
                        backup + Common::Utf8FromUtf16(name));
        }
    for (const String& name : names) {
        name_ = name;
        EXPECT_EQ(ReadBackup(*Open(MODE_READ)), "two " + Common::Utf8FromUtf16(name));
    }
}

TEST_F(PlaceAccessors, LockArchiveDataByTheNameOfItsArchive) {
    const auto locks = std::make_shared<FolderLocks>(manager_.Folder.Path());
    const auto lock = locks->CreateLock(u"site2");
    lock->Lock(WRITE_LOCK);
    const std::shared_ptr<Canceller> canceller = CreateStandardCanceller();
    canceller->Cancel();
    const struct {
        String file, name;
    } cases[] = {{u"site2.qxf", u"site2"},  // which could be a volume of "site", too
                 {u"site2.qxf", u"another"},
                 {u"site2-0001.qxfx", u"another"}};
    for (const auto& c : cases) {
        const auto accessor =
            CreateArchivePlaceOverArchiveDataAccessorFactory(
                OpenFolderLocation(manager_.Folder.Path())->CreateArchiveData(c.file), false, locks,
                {})
                ->CreateAccessor();
        EXPECT_EQ(ThrownError([&] {
                      accessor->Open(c.name, MODE_APPEND, {}, canceller, nullptr);
                  }).GetCode(),
                  Messages::Canceled.code)
            << Common::Utf8FromUtf16(c.file);
    }
}

TEST(LocationSettings, FollowTheKindOfLocation) {
    const TemporaryFolder folder;
    ArchiveOpenParameters parameters;
    EXPECT_EQ(MakeStreamWriteSettings(parameters, *OpenFolderLocation(folder.Path())).SpeedLimit,
              0);
    EXPECT_EQ(CreateOperationSettings(parameters, true).RetryCount, 30u);
    EXPECT_FALSE(
        ConvertSessionOptions(parameters, true, false, std::make_unique<Backup::BackupOptions>()));

    parameters.WriteOptions.emplace();
    parameters.WriteOptions->SpeedForKind1 = {1, 512};
    parameters.WriteOptions->SpeedForKinds2And3 = {0, 40};
    parameters.WriteOptions->BackupType = 4;
    parameters.WriteOptions->ProxyServer.emplace();
    EXPECT_EQ(MakeStreamWriteSettings(parameters, *OpenFolderLocation(folder.Path())).SpeedLimit,
              524288);
    const auto options =
        ConvertSessionOptions(parameters, false, true, std::make_unique<Backup::BackupOptions>());
    ASSERT_TRUE(options);
    EXPECT_TRUE(options->IsNewFormat);
    EXPECT_EQ(options->BackupKind, 5u);
    EXPECT_EQ(options->ProxyServer.Port, 80);
}

}  // namespace
}  // namespace VizOdiziv
