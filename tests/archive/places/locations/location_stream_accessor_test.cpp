#include "archive/places/locations/location_stream_accessor.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include <fstream>
#include <thread>

#include "archive/places/locations/opened_archive.h"
#include "archive/places/messages.h"
#include "archive/places/meta/volumes_info.h"
#include "archive/places/stream_names.h"
#include "backup/volume_names.h"
#include "core/file/checked_operations.h"
#include "core/file/posix_folder.h"
#include "core/threads/thread.h"
#include "io/pointer_variant.h"
#include "platform/agent/folder_location.h"
#include "support/file_driver.h"
#include "support/memory_streams.h"
#include "support/temporary_folder.h"
#include "support/thrown_error.h"

namespace VizOdiziv {
namespace {

using Common::Error;
using Common::String;
using testing::ElementsAre;

constexpr uint32_t kNotFound = Messages::FileNotFound.code;
constexpr uint32_t kDenied = Messages::FileAccessDenied.code;

class LocationStreams : public testing::Test {
protected:
    std::shared_ptr<BackupStreamAccessor> OpenFolder() const {
        return CreateLocationStreamAccessor(OpenFolderLocation(folder_.Path()), {});
    }

    void Store(const std::string& name, const std::string& bytes = "") const {
        std::ofstream(folder_.Path() / name) << bytes;
    }

    const TemporaryFolder folder_;
};

void Append(Common::rio_file& file, const std::string& bytes) {
    Common::CheckedWrite(file, bytes.data(), bytes.size());
    Common::CheckedFlush(file);
}

uint32_t CodeOf(const std::function<void()>& call) { return ThrownError(call).GetCode(); }

TEST_F(LocationStreams, AreFilesThatGrow) {
    for (const std::shared_ptr<BackupStreamAccessor>& streams :
         {OpenFolder(), std::shared_ptr<BackupStreamAccessor>(std::make_shared<MemoryStreams>())}) {
        String name;
        EXPECT_EQ(CodeOf([&] { streams->OpenStream(u"site.qxf", 0); }), kNotFound);
        EXPECT_EQ(CodeOf([&] { streams->DeleteStream(u"site.qxf"); }), kNotFound);
        EXPECT_EQ(CodeOf([&] { streams->OpenStream(u"site.qxf", 1); }),
                  Messages::StreamModeNotSupported.code);

        Append(*streams->CreateStream(u"site.qxf", BackupStreamAccessor::OLD_FORMAT, name), "one");
        EXPECT_EQ(name, u"site.qxf");
        const auto stream = streams->OpenStream(name, 0);
        const auto reader = stream->OpenForRead();
        const auto writer = stream->OpenForWrite();
        Append(*writer, "two");
        EXPECT_EQ(ContentsOf(*reader), "onetwo");
        EXPECT_EQ(stream->GetName(), name);
        EXPECT_EQ(stream->GetSize(), 6u);
        for (Common::file_object* file : {static_cast<Common::file_object*>(reader.get()),
                                          static_cast<Common::file_object*>(writer.get())}) {
            EXPECT_EQ(GetVolumesCount(*file), 1u);
            EXPECT_EQ(GetVolumeByOffset(*file, 5).Length, 6u);
            EXPECT_TRUE(ThrownError([&] { GetVolumeByIndex(*file, 1); }));
        }

        const uint64_t identifier = stream->GetIdentifier();
        streams->RenameStream(name, u"moved.qxf");
        EXPECT_FALSE(streams->DoesStreamExist(name));
        EXPECT_EQ(CodeOf([&] { stream->OpenForRead(); }), kNotFound);
        EXPECT_EQ(streams->OpenStream(u"moved.qxf", 0)->GetIdentifier(), identifier);
        Append(*streams->CreateStream(u"moved.qxf", BackupStreamAccessor::OLD_FORMAT, name), "3");
        EXPECT_EQ(ContentsOf(*streams->OpenStream(name, 0)->OpenForRead()), "3");
        streams->DeleteStream(name);
        EXPECT_FALSE(streams->DoesStreamExist(name));
    }
}

TEST_F(LocationStreams, NeverLieOutsideTheFolder) {
    std::filesystem::create_directory(folder_.Path() / "folder");
    Store("outside", "precious");
    std::filesystem::create_symlink("../outside", folder_.Path() / "folder/link");
    ASSERT_EQ(mkfifo((folder_.Path() / "folder/pipe").c_str(), 0600), 0);

    const auto streams =
        CreateLocationStreamAccessor(OpenFolderLocation(folder_.Path() / "folder"), {});
    for (const String name : {u"link", u"pipe", u"../outside", u"..", u"."}) {
        String real_name;
        EXPECT_EQ(CodeOf([&] { streams->OpenStream(name, 0); }), kDenied) << Common::ToString(name);
        EXPECT_EQ(CodeOf([&] { streams->CreateStream(name, 0, real_name); }), kDenied)
            << Common::ToString(name);
    }
    EXPECT_EQ(CodeOf([&] { streams->DeleteStream(u"../outside"); }), kDenied);
    EXPECT_EQ(std::filesystem::file_size(folder_.Path() / "outside"), 8u);
}

TEST_F(LocationStreams, AreDeletedByVolumes) {
    const auto left = [&](const String& deleted, bool is_online = false) {
        for (const char* name : {"site.qxfx", "site-0002.qxfx", "site3.qxf"}) Store(name);
        const std::shared_ptr location = OpenFolderLocation(folder_.Path(), is_online);
        Backup::BackupOptions options;
        options.IsNewFormat = is_online;
        location->SetBackupOptions(options);
        CreateLocationStreamAccessor(location, {})->DeleteStream(deleted);
        std::vector<bool> exist;
        for (const char* name : {"site.qxfx", "site-0002.qxfx", "site3.qxf"})
            exist.push_back(std::filesystem::exists(folder_.Path() / name));
        return exist;
    };
    EXPECT_THAT(left(u"site.qxfx"), ElementsAre(false, true, true));
    EXPECT_THAT(left(u"site-0002.qxfx"), ElementsAre(true, false, true));
    for (const bool is_online : {false, true})
        EXPECT_THAT(left(u"site3.qxf", is_online), ElementsAre(true, true, false));
}

// A folder whose location does more. It takes down what is opened and created, and in which format.
class Location final : public Backup::BackupLocation,
                       public Backup::LocationTraits,
                       public Backup::FolderArchives {
public:
    using Data = std::unique_ptr<Backup::Impl::ArchiveData>;

    explicit Location(const std::string& path) : folder_(OpenFolderLocation(path)) {}

    void SetBackupOptions(const Backup::BackupOptions& options) override {
        folder_->SetBackupOptions(options);
    }
    Backup::BackupOptions GetBackupOptions() override { return folder_->GetBackupOptions(); }
    String GetUri() override { return folder_->GetUri(); }
    String GetPath() override { return folder_->GetPath(); }
    std::shared_ptr<Backup::ListedArchive> FindArchive(const String&, const String&) override {
        return nullptr;
    }
    std::shared_ptr<LocationTraits> GetTraits() override { return Borrow<LocationTraits>(*this); }
    std::shared_ptr<Backup::LocationFolder> GetFolder() override { return folder_->GetFolder(); }
    std::shared_ptr<Common::rio_dir> GetRootDirectory() override {  // which lists what is there
        return has_folder_archives && !is_new_only ? folder_->GetRootDirectory() : nullptr;
    }
    Data CreateArchiveData(const String& name) override { return Take("create", name); }
    Data OpenArchiveData(const String& name) override {
        Take("open", name);
        try {
            return folder_->OpenArchiveData(name);
        } catch (const Error&) {
            return folder_->OpenArchiveData(Backup::Utils::GetFileStem(name) + u"1.qxf");
        }
    }
    std::unique_ptr<BackupLocation> Clone() override { return nullptr; }
    std::shared_ptr<void> GetInterface(uint32_t id) override {
        return has_folder_archives && id == FolderArchives::kId ? Borrow<FolderArchives>(*this)
                                                                : nullptr;
    }

    bool IsTape() override { return false; }
    bool IsNewFormatLocation() override { return is_new_only; }
    bool SupportsOnlyNewFormat() override { return is_new_only; }

    String ResolveStreamName(const String& name) override { return u"resolved_" + name; }
    Data OpenFolderArchiveData(const String& name) override { return Take("folder", name); }

    bool has_folder_archives = false, is_new_only = false;
    std::string call;  // the last one

private:
    Data Take(const char* operation, const String& name) {
        const char* const format = GetBackupOptions().IsNewFormat ? " new " : " old ";
        call = operation + (format + Common::Utf8FromUtf16(name));
        return folder_->CreateArchiveData(name);
    }

    const std::unique_ptr<BackupLocation> folder_;
};

TEST_F(LocationStreams, ExistAlsoByTheirFirstVolume) {
    for (const char* name :
         {"site1.qxf", "resolved_site.qxf", "web.qxfx", "mail-0000.qxfx", "100% #1?.qxf"})
        Store(name);
    const struct {
        String name;
        bool exists;
    } cases[] = {
        {u"site.qxf", true}, {u"site1.qxf", true},  {u"site2.qxf", false},   {u"web.qxfx", true},
        {u"web.qxf", false}, {u"mail.qxfx", false}, {u"100% #1?.qxf", true},
    };
    for (const auto& [has_folder_archives, is_new_only] :
         {std::pair(false, false), {true, false}, {true, true}}) {
        const auto location = std::make_shared<Location>(folder_.Path());
        location->has_folder_archives = has_folder_archives;
        location->is_new_only = is_new_only;
        const auto streams = CreateLocationStreamAccessor(location, {});
        for (const auto& c : cases)
            EXPECT_EQ(streams->DoesStreamExist(c.name), c.exists) << Common::ToString(c.name);
    }
    EXPECT_FALSE(OpenFolder()->DoesStreamExist(u"site.qxf")) << "has no volumes in a plain folder";
}

TEST_F(LocationStreams, HaveTheFormatOfTheirLocationAndFile) {
    const auto bytes = [](auto... numbers) {
        std::string text;
        (text.append(reinterpret_cast<const char*>(&numbers), sizeof numbers), ...);
        return text;
    };
    Store("old.qxf", bytes(0x8F5C36C6u, 1u, 1u) + std::string(100, ' '));  // a volume's header
    Store("locked.qxf", bytes(0x8F5C36C6u, 1u, 1u));
    const Common::ForeignLock writer(folder_.Path() / "locked.qxf");
    ASSERT_EQ(mkfifo((folder_.Path() / "pipe.qxf").c_str(), 0600), 0);
    std::filesystem::create_symlink("/proc/self/mem", folder_.Path() / "bad sector.qxf");
    Store("folder.qxf", bytes(0xA2B924CEu, uint16_t{24}, uint16_t{1}, uint64_t{1}, 0u, 1u));
    Store("other.qxf", "something else");
    Store("resolved_absent.qxf", "something else");
    for (const char* name : {"any.QXFX", "resolved_old.qxf"}) Store(name);

    enum { PLAIN, PLAIN_NEW, FOLDERS, FOLDERS_NEW };
    const struct {
        int kind;
        String name;
        uint32_t mode;
        std::string opens;
        uint32_t code = 0;
    } cases[] = {
        {PLAIN, u"old.qxf", 0, "open old old.qxf"},
        {PLAIN, u"any.QXFX", 0, "open new any.QXFX"},
        {PLAIN_NEW, u"old.qxf", 0, "", 0x15D0016},
        {PLAIN, u"old.qxf", 1, "", 0x165001D},
        {FOLDERS, u"old.qxf", 0, "open old old.qxf"},
        {FOLDERS, u"old.qxf", 1, "open old resolved_old.qxf"},
        {FOLDERS, u"folder.qxf", 0, "folder old folder.qxf"},
        {FOLDERS, u"other.qxf", 0, "open new other.qxf"},
        {FOLDERS, u"locked.qxf", 0, "open old locked.qxf"},
        {FOLDERS, u"pipe.qxf", 0, "", Messages::NotSupported.code},
        {FOLDERS, u"bad sector.qxf", 0, "open new bad sector.qxf", kNotFound},
        {FOLDERS, u"absent.qxf", 0, "open new resolved_absent.qxf"},
        {FOLDERS, u"none.qxf", 0, "", kNotFound},
        {FOLDERS_NEW, u"none.qxf", 1, "open new none.qxf", kNotFound},
    };
    for (const auto& c : cases) {
        const auto location = std::make_shared<Location>(folder_.Path());
        location->has_folder_archives = c.kind == FOLDERS || c.kind == FOLDERS_NEW;
        location->is_new_only = c.kind == PLAIN_NEW || c.kind == FOLDERS_NEW;
        const auto streams = CreateLocationStreamAccessor(location, {});
        EXPECT_EQ(CodeOf([&] { streams->OpenStream(c.name, c.mode); }), c.code);
        EXPECT_EQ(location->call, c.opens);
    }
}

// In the wrong format, a sound archive would read as a damaged one.
TEST_F(LocationStreams, KeepTheirFormatWhileAShareIsAwayForAMoment) {
    const uint32_t header[] = {0x8F5C36C6, 1, 1};
    Store("back", {reinterpret_cast<const char*>(header), sizeof header});
    std::filesystem::create_symlink("/proc/self/mem", folder_.Path() / "site.qxf");
    std::thread share([&] {
        Common::Sleep(100);
        std::filesystem::rename(folder_.Path() / "back", folder_.Path() / "site.qxf");
    });
    const auto location = std::make_shared<Location>(folder_.Path());
    location->has_folder_archives = true;
    CodeOf([&] { CreateLocationStreamAccessor(location, {})->OpenStream(u"site.qxf", 0); });
    share.join();
    EXPECT_EQ(location->call, "open old site.qxf");
}

TEST_F(LocationStreams, AreCreatedInTheFormatAskedFor) {
    const auto create = [&](bool has_folder_archives, uint32_t mode) {
        const auto location = std::make_shared<Location>(folder_.Path());
        location->has_folder_archives = has_folder_archives;
        String name;
        const Error error = ThrownError([&] {
            CreateLocationStreamAccessor(location, {})->CreateStream(u"a.qxf", mode, name);
        });
        return error ? std::to_string(error.GetCode()) : location->call;
    };
    EXPECT_EQ(create(false, 0), "create old a.qxf");
    EXPECT_EQ(create(false, 1), std::to_string(Messages::NotSupported.code));
    EXPECT_EQ(create(true, 1), "folder old a.qxf");
    EXPECT_EQ(create(true, 2), "create new a.qxf");
    EXPECT_EQ(create(true, 3), std::to_string(0x165001D));
}

TEST_F(LocationStreams, TellTheNameOfTheirArchive) {
    const struct {
        String file, archive;
    } cases[] = {
        {u"site.qxf", u"site"},
        {u"site3.qxf", u"site"},
        {u"site-0003.qxfx", u"site"},
        {u"my.site.qxf", u"my.site"},
        {u"2021.qxf", u"2021"},
        {u"arl:/a/b2.qxf", u"arl:/a/b2.qxf"},
        {u"", u""},
    };
    for (const auto& c : cases) EXPECT_EQ(GetArchiveNameFromFileName(c.file), c.archive);

    const std::string path = folder_.Path() / "a b%20";
    const auto location = OpenFolderLocation(path);
    const struct {
        String file, opened_name, archive;
    } opened_cases[] = {
        {u"site.qxf", u"another", u"site"},    {u"site1.qxf", u"another", u"site1"},
        {u"site1.qxf", u"site1", u"site1"},    {u"site1.qxf", u"site", u"site"},
        {u"Site1.QXF", u"site", u"Site"},      {u"site01.qxf", u"site", u"site01"},
        {u"site2.qxf", u"site", u"site2"},     {u"site0.qxf", u"site", u"site0"},
        {u"site-2021.qxfx", u"site", u"site"}, {u"site-2021.qxfx", u"site-2021", u"site-2021"},
        {u"site1.qxfx", u"site", u"site1"},    {u"1.qxf", u"", u"1"},
    };
    for (const auto& c : opened_cases)
        EXPECT_EQ(GetArchiveNameOfArchiveData(*location->CreateArchiveData(c.file), c.opened_name),
                  c.archive);

    const auto data = location->CreateArchiveData(u"site.qxf");
    EXPECT_EQ(Common::Utf8FromUtf16(GetArchiveDataLocationPath(*data)), path);
    EXPECT_EQ(GetArchiveDataCredentials(*data), Common::Credentials());
}

}  // namespace
}  // namespace VizOdiziv
